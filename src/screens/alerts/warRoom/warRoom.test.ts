import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { canActOnRoutedAlert } from '@/access/permissions'
import type { AlertView } from '@/db/alertTypes'
import type { CaseFile } from '@/records/caseFile'
import { confidencePercent } from '../alertSuspects'
import { officerSections, presentSymptoms, travellerSections } from './caseFileSections'
import { relativeAge, shownDate } from '../times'
import { hoursOpen, ribbon, travellerLabel, vitalBand, vitalFigures } from './headline'
import { moreActions, primaryAction } from './offers'
import { useSheetForm } from './sheets/useSheetForm'
import { useExclusive } from './useExclusive'

const ALERT: AlertView = { id: 7, status: 'OPEN', risk_level: 'HIGH', routed_to_level: 'DISTRICT' }

/** Dates are written in the device's own way. */
const march = (day: number, parts: Intl.DateTimeFormatOptions) =>
  new Date(2026, 2, day).toLocaleDateString([], { month: 'short', ...parts })

beforeEach(() => void vi.useFakeTimers({ now: new Date('2026-03-10T12:00:00Z') }))
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

it.each([
  [null, '0', ''],
  ['2026-03-10 11:59:01', '<1', 'just now'],
  ['2026-03-10 11:58:59', '<1', '1m ago'],
  ['2026-03-09 10:06:00', '25', '1d ago'],
  ['2026-03-10 14:00:00', '<1', 'just now'],
  ['2026-03-02 12:00:00', '192', march(2, { day: 'numeric' })],
  ['soon', '0', ''],
])('an alert of %s is %s hours old: "%s"', (created, hours, age) => {
  expect([hoursOpen(created), relativeAge(created)]).toEqual([hours, age])
})

it('warns of the hours only while nobody has taken the alert', () => {
  const tone = (more: Partial<AlertView>) => ribbon({ ...ALERT, ...more }, 0, 0)[3]!.tone
  expect(tone({ created_at: '2026-03-09 10:00:00' })).toBe('critical')
  expect(tone({ created_at: '2026-03-09 17:00:00' })).toBe('warning')
  expect(tone({ created_at: '2026-03-09 10:00:00', status: 'ACKNOWLEDGED' })).toBeUndefined()
})

it.each([
  ['temperature', [38.5, 38.4, 37.4, 35.9], ['critical', 'warning', 'ok', 'warning']],
  ['pulse', [120, 119, 60, 59, 49], ['critical', 'warning', 'ok', 'warning', 'critical']],
  ['respiration', [7, 8, 21, 22, 30], ['critical', 'warning', 'ok', 'warning', 'critical']],
  ['oxygen', [94, 93, 89, 'x'], ['ok', 'warning', 'critical', undefined]],
] as const)('bands of %s', (sign, values, bands) => {
  expect(values.map((value) => vitalBand(sign, value))).toEqual(bands)
})

it('reads Fahrenheit as such, and shows only what was measured', () => {
  expect([vitalBand('temperature', '98.6', 'F'), vitalBand('temperature', 101.3, 'F')]).toEqual([
    'ok',
    'critical',
  ])
  expect(vitalFigures({ blood_pressure_systolic: 98, pulse_rate: null })).toEqual([
    { value: 98, label: 'BP', unit: 'mmHg' },
  ])
  expect([0.856, 1, 85, 'x'].map(confidencePercent)).toEqual([86, 100, 85, 0])
  expect(travellerLabel({ ...ALERT, traveler_gender: 'female', traveler_age_years: 34 })).toBe('F · 34y')
})

const rightsOf = (role_key: string, flags = {}) => ({
  flags,
  can: (permission: string, alert: AlertView) => canActOnRoutedAlert(permission, { role_key }, alert),
  isNationalAdmin: role_key === 'NATIONAL_ADMIN',
})

it.each([
  ['DISTRICT_SUPERVISOR', {}, {}, 'Acknowledge'],
  ['DISTRICT_SUPERVISOR', { routed_to_level: 'NATIONAL' }, {}, 'Add comment'],
  ['DISTRICT_SUPERVISOR', { routed_to_level: 'NATIONAL' }, { can_acknowledge: true }, 'Acknowledge'],
  ['DISTRICT_SUPERVISOR', {}, { can_acknowledge: false }, 'Acknowledge'],
  ['POE_SECONDARY', {}, { can_close: true }, 'Close'],
  ['POE_SECONDARY', {}, { can_close: '0' }, 'Add comment'],
  ['PHEOC_OFFICER', { status: 'ACKNOWLEDGED' }, {}, 'Close case'],
  ['PHEOC_OFFICER', { status: 'CLOSED' }, {}, 'Reopen'],
  ['DISTRICT_SUPERVISOR', { status: 'CLOSED' }, {}, 'Add comment'],
] as const)('the next step of a %s on %o with %o is "%s"', (role, change, flags, label) => {
  expect(primaryAction({ ...ALERT, ...change }, rightsOf(role, flags))?.label).toBe(label)
})

it('offers the declaration last, to the national administrator alone, while the alert is open', () => {
  const offered = (role: string, status: AlertView['status'] = 'OPEN', more: Partial<AlertView> = {}) =>
    moreActions({ ...ALERT, status, ...more }, rightsOf(role)).map(({ key }) => key)
  expect(offered('NATIONAL_ADMIN')).toEqual(['escalate', 'reassign', 'outcome', 'breach', 'pheic'])
  expect(offered('PHEOC_OFFICER')).toEqual(['escalate', 'reassign', 'outcome', 'breach'])
  const declared = { pheic_declared_at: '2026-03-10 11:00:00' }
  expect(offered('NATIONAL_ADMIN', 'OPEN', declared)).not.toContain('pheic')
  expect(offered('NATIONAL_ADMIN', 'CLOSED')).toEqual(['reassign', 'outcome', 'breach'])
  expect(offered('POE_SECONDARY')).toEqual([])
})

it('shows a day as it was entered also where the phone has come into another time zone since', () => {
  vi.stubEnv('TZ', 'Africa/Kampala')
  expect(shownDate('2026-03-09')).toBe(march(9, { day: '2-digit', year: 'numeric' }))
})

it('leaves out of the case file what is not known, and keeps entered times as they were entered', () => {
  const screening = {
    arrival_datetime: '2026-03-09T08:40',
    emergency_signs_present: false,
    triage_category: 'URGENT',
    // As some servers write it.
    followup_required: '0' as unknown as boolean,
    traveler_age_years: 0,
  }
  const facts = [...travellerSections(screening), ...officerSections(screening)].map(
    ({ title, facts }) => `${title}: ${facts.map(({ label, value }) => `${label} ${value}`).join(', ')}`,
  )
  expect(facts).toEqual([
    `Journey & Itinerary: Arrival ${march(9, { day: '2-digit', year: 'numeric' })}, 08:40`,
    'Officer Assessment: Triage URGENT, Emergency signs None',
  ])
})

it('names no sign that was ruled out, whichever way a server says so', () => {
  const symptoms = [{ is_present: 1 }, { is_present: '1' }, {}, { is_present: 0 }, { is_present: false }]
  expect(presentSymptoms({ symptoms } as CaseFile)).toEqual(symptoms.slice(0, 3))
})

it('drops what is started while something else runs', async () => {
  const { busy, run } = useExclusive()
  let finish = () => {}
  const first = run(() => new Promise<string>((resolve) => (finish = () => resolve('sent'))))
  expect([busy.value, await run(async () => 'twice')]).toEqual([true, undefined])
  finish()
  expect([await first, busy.value]).toEqual(['sent', false])
  await expect(run(() => Promise.reject(new Error('no')))).rejects.toThrow('no')
  expect(busy.value).toBe(false)
})

it('a decision tells what its officer saw before the sheet covered the alert; refused, what he sees now', async () => {
  const open = ref(false)
  const seen: unknown[] = []
  let caseFile: CaseFile = { alert: ALERT }
  const { submit } = useSheetForm(
    open,
    useExclusive(),
    () => ({}),
    () => caseFile,
  )
  open.value = true
  await nextTick()
  caseFile = { alert: { ...ALERT, routed_to_level: 'NATIONAL' } }
  for (let press = 0; press < 2; press += 1)
    await submit(async (_, { file }) => {
      seen.push(file?.alert?.routed_to_level)
      return { ok: false }
    })
  expect(seen).toEqual(['DISTRICT', 'NATIONAL'])
})
