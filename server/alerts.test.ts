import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { accountsOf } from './accounts'
import { startServer, type RunningServer } from './app'
import { casesOf } from './domain/cases'

let dataDir: string
let server: RunningServer
let idOf: (role: string) => number

beforeEach(async () => {
  dataDir = mkdtempSync(join(tmpdir(), 'alerts-'))
  server = await startServer({ dataDir, siteDir: dataDir, demoCase: true })
  const accounts = [...accountsOf(server.database).all()]
  idOf = (role) => accounts.find(({ role_key }) => role_key === role)!.id
})
afterEach(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})

async function send(role: string, method: string, path: string, body?: object) {
  const user = idOf(role)
  const answer = await fetch(`${server.address}/api${path}${path.includes('?') ? '&' : '?'}user_id=${user}`, {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: body && JSON.stringify({ user_id: user, actor_user_id: user, ...body }),
  })
  return { status: answer.status, ...(await answer.json()) }
}
const caseFile = async (role = 'NATIONAL_ADMIN') => (await send(role, 'GET', '/alerts/1/case-file')).data

test('an alert is seen by its own area only, with all that its readers need', async () => {
  const { data } = await send('DISTRICT_SUPERVISOR', 'GET', '/alerts?per_page=60&page=1')
  expect(data).toMatchObject({ page: 1, pages: 1, total: 1 })
  expect(data.items[0]).toMatchObject({
    status: 'OPEN',
    syndrome: 'VHF',
    hours_since_creation: 6,
    overdue_24h: false,
    top_disease_confidence: 86,
    traveler_full_name: 'Tamsin Ansel',
    secondary_case: { case_status: 'DISPOSITIONED' },
  })
  expect((await send('SCREENER', 'GET', '/alerts')).data.items).toEqual([])
  expect((await send('SCREENER', 'GET', '/alerts/1/case-file')).status).toBe(404)
  expect((await send('DISTRICT_SUPERVISOR', 'GET', '/alerts?date_to=2020-01-01')).data.items).toEqual([])
})

test('a haemorrhagic fever is to be notified although the engine set no tier', async () => {
  const { data: alert } = await send('POE_SECONDARY', 'POST', '/alerts', {
    client_uuid: 'untiered',
    secondary_screening_id: 1,
    risk_level: 'CRITICAL',
    alert_code: 'IDSR_AHF_HIGH',
    alert_title: 'Suspected Viral Haemorrhagic Fever (VHF)',
    routed_to_level: 'NATIONAL',
  })
  const { data: advice } = await send('NATIONAL_ADMIN', 'GET', `/alerts/${alert.id}/advisor`)
  expect(advice.recommendation.ihr_status).toBe('Assess for notification within 24 hours')
})

test.each([
  ['ACUTE_FEBRILE_ILLNESS', ['ebola_virus_disease'], 'Full viral haemorrhagic fever precautions'],
  [
    'MENINGITIS_ENCEPHALITIS',
    ['meningococcal_meningitis', 'cchf'],
    'Full viral haemorrhagic fever precautions',
  ],
  ['VHF', ['yellow_fever'], 'Full viral haemorrhagic fever precautions'],
  ['RASH_ILLNESS_FEVER', ['measles', 'sars'], 'Airborne and contact precautions'],
  ['ACUTE_FEBRILE_ILLNESS', ['mpox'], 'Airborne and contact precautions'],
  ['ACUTE_VECTOR_BORNE', ['malaria_uncomplicated', 'sars'], 'Standard precautions'],
])('%s with %j calls for: %s', async (syndrome_classification, suspects, ppe_level) => {
  const cases = casesOf(server.database)
  const held = cases.get(1)!
  const suspected_diseases = suspects.map((disease_code, at) => ({
    ...held.suspected_diseases[at]!,
    disease_code,
  }))
  server.database.write(cases.change({ ...held, syndrome_classification, suspected_diseases }))
  expect((await caseFile()).advisor.recommendation).toMatchObject({ ppe_level })
})

test('an alert goes from hand to hand by the rules', async () => {
  const as = (role: string, method: string, action: string, body: object = {}) =>
    send(role, method, `/alerts/1/${action}`, body)
  expect((await as('POE_SECONDARY', 'PATCH', 'acknowledge')).status).toBe(403)
  expect((await as('PHEOC_OFFICER', 'POST', 'reopen')).status).toBe(409)
  expect((await as('DISTRICT_SUPERVISOR', 'PATCH', 'acknowledge')).status).toBe(200)
  expect((await as('DISTRICT_SUPERVISOR', 'PATCH', 'acknowledge')).status).toBe(200)
  expect(await as('PHEOC_OFFICER', 'PATCH', 'acknowledge')).toMatchObject({
    status: 409,
    message: 'Already acknowledged by Dela Marrick',
  })

  const blocked = await as('DISTRICT_SUPERVISOR', 'PATCH', 'close', { close_category: 'RESOLVED' })
  expect(blocked).toMatchObject({ status: 409, error: { code: 'BLOCKS_CLOSURE' } })
  for (const { id } of blocked.error.blockers)
    await send('DISTRICT_SUPERVISOR', 'POST', `/alert-followups/${id}/resolve-blocker`, {
      resolution: 'COMPLETED',
      reason: 'Seen to by the district',
    })
  expect((await as('DISTRICT_SUPERVISOR', 'PATCH', 'close', { close_category: 'DUPLICATE' })).status).toBe(
    422,
  )
  const note = { close_category: 'RESOLVED', close_note: 'Negative' }
  expect((await as('DISTRICT_SUPERVISOR', 'PATCH', 'close', note)).data).toMatchObject({
    status: 'CLOSED',
    close_reason_text: 'Negative',
  })
  expect(await as('DISTRICT_SUPERVISOR', 'PATCH', 'close')).toMatchObject({
    status: 409,
    message: 'Alert already closed.',
  })
  expect((await caseFile()).timeline.map((event: { event_code: string }) => event.event_code)).toEqual([
    'CLOSED',
    'FOLLOWUP_COMPLETED',
    'FOLLOWUP_COMPLETED',
    'ACKNOWLEDGED',
    'RAISED',
  ])
})

test('only a national administrator closes over open follow-ups, and must say why', async () => {
  const close = (role: string, override_reason: string) =>
    send(role, 'PATCH', '/alerts/1/close', { override_blocking_followups: 1, override_reason })
  const reason = 'The laboratory has confirmed malaria in writing.'
  expect((await close('PHEOC_OFFICER', reason)).status).toBe(409)
  expect((await close('NATIONAL_ADMIN', 'Because.')).status).toBe(409)
  expect((await close('NATIONAL_ADMIN', reason)).status).toBe(200)
  expect((await caseFile()).timeline[0]).toMatchObject({ severity: 'CRITICAL', actor_name: 'Nadia Ferrow' })
})

test('a comment that comes again after a lost answer is stored once', async () => {
  const comment = { body: 'On our way', client_uuid: 'c-1' }
  await send('POE_SECONDARY', 'POST', '/alerts/1/comments', comment)
  await send('POE_SECONDARY', 'POST', '/alerts/1/comments', comment)
  expect((await caseFile()).comments.map(({ body_text }: { body_text: string }) => body_text)).toEqual([
    'On our way',
    'The airline has sent the seating plan.',
  ])
})
