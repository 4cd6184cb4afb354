import { beforeEach, expect, it } from 'vitest'
import { dbDelete, dbGet, dbGetAll, dbGetByIndex, dbPut } from '@/db/operations'
import type { CaseSymptom } from '@/db/recordTypes'
import { asServerCopy } from '@/db/serverCopy'
import { casesOfReferral } from './casesOfReferral'
import { storeCaseCopy, storeCaseItems, type CaseItem, type StoredCase } from './caseCopy'

const STORE = 'secondary_screenings'

beforeEach(async () => {
  for (const store of [STORE, 'secondary_symptoms', 'notifications'] as const)
    for (const { client_uuid } of await dbGetAll(store)) await dbDelete(store, client_uuid)
})

const listed = (fields: CaseItem = {}): CaseItem => ({
  client_uuid: 'c1',
  id: 4,
  record_version: 5,
  case_status: 'IN_PROGRESS',
  notification_id: 17,
  primary_screening_id: 'screening',
  ...fields,
})
/** This device's own case, which the server has as it is. */
const own = (fields: Partial<StoredCase> = {}) =>
  asServerCopy({
    client_uuid: 'c1',
    record_version: 5,
    case_status: 'IN_PROGRESS',
    notification_id: 'referral',
    primary_screening_id: 'screening',
    officer_notes: 'Seen',
    ...fields,
  }) as StoredCase
const stored = async () => (await dbGet(STORE, 'c1')) as StoredCase

it('knows a listed case in part, until its lists have come', async () => {
  await storeCaseItems([listed()])
  expect(await stored()).toMatchObject({ is_partial: true, notification_id: 17 })
  const answer = { ...listed(), symptoms: [{ symptom_code: 'fever' }] } as Parameters<typeof storeCaseCopy>[0]
  expect(await storeCaseCopy(answer)).toBe(true)
  expect((await stored()).is_partial).toBe(false)
  expect(await dbGetByIndex('secondary_symptoms', 'secondary_screening_id', 'c1')).toHaveLength(1)
})

it('follows a case to the disposition of another phone, and asks for the rest of it then', async () => {
  await dbPut(STORE, own())
  await storeCaseItems([listed({ notification_status: 'IN_PROGRESS' })])
  expect(await stored()).toMatchObject({ notification_id: 'referral', notification_status: 'IN_PROGRESS' })
  expect((await stored()).is_partial).toBeUndefined()
  const finished = { case_status: 'DISPOSITIONED', risk_level: 'CRITICAL' } as const
  await storeCaseItems([listed({ record_version: 6, ...finished })])
  expect(await stored()).toMatchObject({ ...finished, is_partial: true, officer_notes: 'Seen' })
  // Both phones may have written the same version.
  await dbPut(STORE, own())
  await storeCaseItems([listed(finished)])
  expect(await stored()).toMatchObject({ ...finished, is_partial: true })
})

it('lays a whole copy over the stored case: what the answer leaves out stays', async () => {
  await dbPut(STORE, own({ risk_level: 'HIGH', top_disease: { disease_code: 'cholera' } }))
  await dbPut('secondary_symptoms', { client_uuid: 's', secondary_screening_id: 'c1' } as CaseSymptom)
  await storeCaseCopy({ client_uuid: 'c1', record_version: 6, case_status: 'DISPOSITIONED' })
  expect(await stored()).toMatchObject({
    case_status: 'DISPOSITIONED',
    risk_level: 'HIGH',
    top_disease: { disease_code: 'cholera' },
  })
  expect(await dbGet('secondary_symptoms', 's')).not.toBeNull()
  // What a colleague has taken back is gone here too.
  await storeCaseCopy({ client_uuid: 'c1', record_version: 7, symptoms: [] })
  expect(await dbGet('secondary_symptoms', 's')).toBeNull()
})

it.each([
  ['the same', 'screening', 1],
  ['another', 'other', 0],
])(
  'belongs to the referral of its own traveller, whatever the numbers say: %s',
  async (_, traveller, count) => {
    const referral = { client_uuid: 'referral', id: 17, primary_screening_id: traveller }
    await storeCaseItems([listed()])
    expect(await casesOfReferral(referral)).toHaveLength(count)
  },
)
