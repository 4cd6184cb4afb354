/** How a secondary screening ends, and what was done for the traveller. */

/** A finished case is not edited any more. A server may leave its state out. */
export const isFinished = ({ case_status }: { case_status?: unknown }): boolean =>
  ['DISPOSITIONED', 'CLOSED'].includes(String(case_status ?? '').toUpperCase())

interface Disposition {
  value: string
  /** What the officer chooses in the case form. */
  label: string
  /** The filters of the case register that find it. */
  filters: readonly [string, ...string[]]
  /** What older cases say for the same. */
  older: readonly string[]
}

/** The one list of how a screening can end: codes, choices and filters follow from it. */
export const FINAL_DISPOSITIONS = [
  {
    value: 'RELEASED_NO_CONDITION',
    label: 'Allow entry',
    filters: ['RELEASED'],
    older: ['RELEASED', 'CLEARED'],
  },
  {
    value: 'RELEASED_UNDER_FOLLOWUP',
    label: 'Surveillance',
    filters: ['DELAYED'],
    older: ['DELAYED', 'OBSERVATION', 'OTHER'],
  },
  { value: 'QUARANTINED', label: 'Quarantine', filters: ['QUARANTINED'], older: [] },
  { value: 'ISOLATED_ADMITTED', label: 'Isolation', filters: ['ISOLATED'], older: ['ISOLATED'] },
  {
    value: 'REFERRED_HEALTH_FACILITY',
    label: 'Refer to health facility',
    filters: ['REFERRED', 'TRANSFERRED'],
    older: ['REFERRED', 'TRANSFERRED', 'REFERRED_HOSPITAL'],
  },
  { value: 'REFERRED_DRRT', label: 'Refer to DRRT', filters: ['REFERRED'], older: [] },
  {
    value: 'RETURN_TO_ORIGIN',
    label: 'Traveller returning to their country',
    filters: ['DENIED_BOARDING'],
    older: ['DENIED_BOARDING', 'REPATRIATED', 'REFUSED_ENTRY'],
  },
  { value: 'DECEASED_AT_POE', label: 'Deceased at point of entry', filters: ['DECEASED'], older: [] },
] as const satisfies readonly Disposition[]

export type FinalDisposition = (typeof FINAL_DISPOSITIONS)[number]['value']
export type DispositionFilter = (typeof FINAL_DISPOSITIONS)[number]['filters'][number]

/** Today's codes by those of older cases. */
export const LEGACY_DISPOSITION_MAP: Readonly<Record<string, FinalDisposition>> = Object.fromEntries(
  FINAL_DISPOSITIONS.flatMap(({ value, older }) => older.map((code) => [code, value])),
)

/** Every code by which a case may say that it ended as a filter means. */
export const codesOfDisposition = (filter: DispositionFilter): string[] =>
  FINAL_DISPOSITIONS.filter(({ filters }: Disposition) => filters.includes(filter)).flatMap(
    ({ value, older }) => [value, ...older],
  )

export const CASE_ACTIONS = [
  {
    code: 'CASE_INVESTIGATION',
    label: 'Case investigation initiated',
    basis: 'IDSR §4 — immediate case investigation for priority conditions',
  },
  {
    code: 'ISOLATION_PRECAUTIONS',
    label: 'Isolation / infection prevention precautions applied',
    basis: 'WHO IPC guidance; IDSR immediate response',
  },
  {
    code: 'SPECIMEN_COLLECTION',
    label: 'Specimen collected for laboratory confirmation',
    basis: 'WHO case management; IDSR laboratory protocol',
  },
  {
    code: 'REFERRAL_HEALTH_FACILITY',
    label: 'Referred to health facility for further assessment or care',
    basis: 'IDSR case management; ROR URA standard',
  },
  {
    code: 'CONTACT_TRACING_INITIATED',
    label: 'Contact tracing initiated',
    basis: 'IDSR §5; WHO outbreak response',
  },
  {
    code: 'IHR_NOTIFICATION_INITIATED',
    label: 'District health office notified',
    basis: 'POE → District escalation; District relays via PHEOC / National per IHR ladder (Articles 6 / 9)',
  },
  {
    code: 'NO_ACTION_REQUIRED',
    label: 'No public-health action required — traveller released',
    basis: 'IDSR non-priority presentation',
  },
] as const
export type CaseActionCode = (typeof CASE_ACTIONS)[number]['code']

export const LEGACY_ACTION_MAP: Readonly<Record<string, CaseActionCode>> = {
  ISOLATED: 'ISOLATION_PRECAUTIONS',
  MASK_GIVEN: 'ISOLATION_PRECAUTIONS',
  PPE_USED: 'ISOLATION_PRECAUTIONS',
  SEPARATE_INTERVIEW_ROOM: 'ISOLATION_PRECAUTIONS',
  QUARANTINE_RECOMMENDED: 'ISOLATION_PRECAUTIONS',
  REFERRED_CLINIC: 'REFERRAL_HEALTH_FACILITY',
  REFERRED_HOSPITAL: 'REFERRAL_HEALTH_FACILITY',
  SAMPLE_COLLECTED: 'SPECIMEN_COLLECTION',
  ALLOWED_CONTINUE: 'NO_ACTION_REQUIRED',
  ALERT_ISSUED: 'IHR_NOTIFICATION_INITIATED',
  FOLLOWUP_SCHEDULED: 'CASE_INVESTIGATION',
}

/** The current code of one that an older build stored. */
export const currentCode = (map: Readonly<Record<string, string>>, code: string): string =>
  Object.hasOwn(map, code) ? map[code]! : code
