import type { SecondaryCase } from '@/db/recordTypes'

/** How a secondary screening ends, and what was done for the traveller. */

/** A finished case is not edited any more. */
export const isFinished = ({ case_status }: Pick<SecondaryCase, 'case_status'>): boolean =>
  ['DISPOSITIONED', 'CLOSED'].includes(String(case_status ?? '').toUpperCase())

export const FINAL_DISPOSITIONS = [
  { value: 'RELEASED_NO_CONDITION', label: 'Allow entry' },
  { value: 'RELEASED_UNDER_FOLLOWUP', label: 'Surveillance' },
  { value: 'QUARANTINED', label: 'Quarantine' },
  { value: 'ISOLATED_ADMITTED', label: 'Isolation' },
  { value: 'REFERRED_HEALTH_FACILITY', label: 'Refer to health facility' },
  { value: 'REFERRED_DRRT', label: 'Refer to DRRT' },
  { value: 'RETURN_TO_ORIGIN', label: 'Traveller returning to their country' },
  { value: 'DECEASED_AT_POE', label: 'Deceased at point of entry' },
] as const

/** Values of older cases; others stay as they are. */
export const LEGACY_DISPOSITION_MAP: Readonly<Record<string, string>> = {
  RELEASED: 'RELEASED_NO_CONDITION',
  DELAYED: 'RELEASED_UNDER_FOLLOWUP',
  QUARANTINED: 'QUARANTINED',
  ISOLATED: 'ISOLATED_ADMITTED',
  REFERRED: 'REFERRED_HEALTH_FACILITY',
  TRANSFERRED: 'REFERRED_HEALTH_FACILITY',
  DENIED_BOARDING: 'REFERRED_HEALTH_FACILITY',
  OTHER: 'RELEASED_UNDER_FOLLOWUP',
}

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
