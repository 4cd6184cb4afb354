import { html, raw } from 'hono/html'
import qrcode from 'qrcode-generator'
import type { SelfScreeningRecord } from '@/db/selfScreeningRecord'
import { accountsOf } from './accounts'
import { issuePass, selfScreeningsOf, tokenOf, type ServerSelfScreening } from './domain/selfScreenings'
import type { Resource } from './resource'
import type { Database } from './store/database'
import { dayBefore, hoursAgo, today } from './times'

interface DemoPass {
  about: string
  full_name: string
  status?: ServerSelfScreening['pass_status']
  /** Not the post of the officers who screen at the airport. */
  isElsewhere?: boolean
  declared?: SelfScreeningRecord
}

const DEMO_PASSES: Readonly<Record<string, DemoPass>> = {
  issued: { about: 'Issued, healthy', full_name: 'Jonas Berg' },
  flagged: {
    about: 'Issued, flagged as high risk',
    full_name: 'Amara Okonjo',
    declared: {
      sex: 'Female',
      risk_band: 'HIGH',
      is_flagged: true,
      reason_labels: ['Fever with bleeding', 'Contact with a sick person', 'Affected area', 'Recent funeral'],
      suspected_diseases: [
        { name: 'Viral haemorrhagic fever', confidence: 72 },
        { name: 'Malaria', confidence: 38 },
      ],
      suspected: 'Viral haemorrhagic fever',
      suspected_confidence: 72,
      feels_unwell: true,
      temperature: '38.9 C',
      onset: dayBefore(2),
      symptoms: ['bleeding_gums_or_nose', 'headache', 'vomiting'],
      exposures: ['contact_with_sick_person'],
      companions: [{ full_name: 'Tayo Okonjo', relationship: 'Son', age_years: 7, seat_number: '14B' }],
      travelling_alone: false,
    },
  },
  used: { about: 'Used already', full_name: 'Mirela Sava', status: 'USED', declared: { sex: 'Female' } },
  revoked: { about: 'Revoked', full_name: 'Teodor Lindqvist', status: 'REVOKED' },
  expired: { about: 'Expired', full_name: 'Ines Calado', status: 'EXPIRED', declared: { sex: 'Female' } },
  elsewhere: { about: 'For another port', full_name: 'Li Wen', isElsewhere: true },
}

const HEALTHY: SelfScreeningRecord = {
  risk_band: 'LOW',
  is_flagged: false,
  sex: 'Male',
  age_years: 34,
  date_of_birth: '1991-03-02',
  nationality: 'Ibrelia',
  document: 'P · X1234567',
  phone: '+999 555 0143',
  email: 'traveller@example.org',
  home_address: '4 Millrace Lane, Marrowgate',
  in_country_address: 'Harbour Guest House, room 6',
  emergency_contact: 'Owen Ansel',
  emergency_phone: '+999 555 0170',
  from_country: 'Ibrelia',
  conveyance: 'ZV 418',
  seat_number: '14C',
  visited: ['Ibrelia', 'Sorvath'],
  travelling_alone: true,
  feels_unwell: false,
  temperature: '36.6 C',
  symptoms: [],
  exposures: [],
  consent_accepted_at: hoursAgo(20),
  consent_notice_version: '3',
  engine_version: '2.1',
  app_version: '0.0.1',
  locale: 'en',
}

/** The latest pass of a case that is still what it was made for. */
const standing = (database: Database, name: string): ServerSelfScreening | undefined =>
  selfScreeningsOf(database)
    .where('demo_case', name)
    .findLast(({ pass_status, declared }) => {
      const expected = DEMO_PASSES[name]!.status ?? 'ISSUED'
      return pass_status === expected && (declared.arrival ?? '') >= today()
    })

/** One pass for each answer that the scanner can give; those that were used up are issued anew. */
export function prepareDemoPasses(database: Database): void {
  const officers = [...accountsOf(database).all()]
  const airport = officers.find(({ username }) => username === 'poe_primary')?.poe_code
  const border = officers.find(({ username }) => username === 'screener')?.poe_code
  if (!airport || !border) return
  for (const [demo_case, { full_name, status, isElsewhere, declared }] of Object.entries(DEMO_PASSES))
    if (!standing(database, demo_case))
      issuePass(
        database,
        isElsewhere ? border : airport,
        { ...HEALTHY, full_name, ...declared },
        { pass_status: status, demo_case },
      )
}

export const demoPassesOf = (database: Database) =>
  Object.entries(DEMO_PASSES).flatMap(([name, { about }]) => {
    const pass = selfScreeningsOf(database).where('demo_case', name).at(-1)
    return pass ? [{ name, about, token: tokenOf(pass) }] : []
  })

export const DEMO_PASSES_PATH = '/public/self-screen/demo'

function qrPicture(text: string): string {
  const code = qrcode(0, 'M')
  code.addData(text)
  code.make()
  return code.createSvgTag({ cellSize: 6, margin: 24, scalable: true })
}

/** The demonstration passes as travellers would show them, to hold a phone's camera at. */
export const demoPasses: Resource = (api, { database }) => {
  api.get(DEMO_PASSES_PATH, (c) => {
    const { origin } = new URL(c.req.url)
    const passes = demoPassesOf(database).map(({ name, about, token }) => {
      const link = `${origin}/self-screen/verify/${token}`
      return html`<figure id="${name}">
        ${raw(qrPicture(link))}
        <figcaption><b>${about}</b><br /><small>${link}</small></figcaption>
      </figure>`
    })
    return c.html(
      html`<!doctype html>
        <html lang="en">
          <meta charset="utf-8" />
          <meta name="viewport" content="width=device-width" />
          <title>Health passes</title>
          <style>
            body {
              display: grid;
              grid-template-columns: repeat(auto-fill, minmax(240px, 1fr));
              font: 16px/1.4 sans-serif;
              overflow-wrap: anywhere;
            }
          </style>
          ${passes}
        </html>`,
    )
  })
}
