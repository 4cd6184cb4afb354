import { roleScope } from '@/access/scope'
import type { SessionRecord } from '@/access/session'
import type { PassSummary, SelfScreeningRecord } from '@/db/selfScreeningRecord'
import { t, tCount, tWith } from '@/i18n/displayLanguage'
import { hasDeclaredSymptoms, listOf, upper, type Enrichment } from '../passRules'

export interface NextStep {
  title: string
  lead: string
  steps: string[]
  /** What the main button records. */
  action: 'primary' | 'secondary' | null
}

export interface ScannedPass {
  pass: PassSummary
  enrichment: Enrichment
  record: SelfScreeningRecord | null
  /** This officer has just recorded the traveller here. */
  isRouted: boolean
}

export interface WrongPort {
  /** Where the traveller belongs, and the officer's own post, as far as they are known. */
  expected: string | null
  post: string | null
}

/** Only the officer of a single port can stand at the wrong one. */
export function wrongPort(
  user: Partial<SessionRecord>,
  { pass, enrichment }: Pick<ScannedPass, 'pass' | 'enrichment'>,
): WrongPort | null {
  if (enrichment !== 'outscope' || !user.id) return null
  const { level, code } = roleScope(user)
  if (level !== 'POE' || (code && upper(code) === upper(pass.intended_poe_code))) return null
  return { expected: pass.intended_poe_name || pass.intended_poe_code || null, post: code }
}

const redirect = ({ expected }: WrongPort): NextStep => ({
  title: t('Wrong port of entry'),
  lead: expected
    ? tWith('This traveller declared they are arriving at {port}.', { port: expected })
    : t('This traveller is not registered for your port of entry.'),
  steps: [
    expected
      ? tWith('Direct them to the Port Health desk at {port} to be screened.', { port: expected })
      : t('Direct them to the Port Health desk at their declared port of arrival.'),
    t('Do not record a screening here — it would attach to the wrong port.'),
  ],
  action: null,
})

function flagsOf(record: SelfScreeningRecord): string {
  const band = upper(record.risk_band)
  const symptoms = listOf(record.symptoms).length
  return [
    (band === 'HIGH' || band === 'MEDIUM') && tWith('{level} risk', { level: t(band) }),
    record.feels_unwell && t('self-reported unwell'),
    symptoms && tCount(symptoms, 'symptom'),
    record.suspected && tWith('possible {disease}', { disease: record.suspected }),
  ]
    .filter(Boolean)
    .join(' · ')
}

function toSecondary(record: SelfScreeningRecord): NextStep {
  const flags = flagsOf(record)
  return {
    title: t('Refer to Secondary Screening'),
    lead: flags
      ? tWith('Flagged: {flags}.', { flags })
      : t('This traveller requires a private clinical assessment.'),
    steps: [
      t('Move the traveller to the private screening area.'),
      t('Start a Secondary Screening and complete the full clinical assessment.'),
      record.is_flagged
        ? t('Acknowledge the alert and follow the IHR/DRRT referral pathway.')
        : t('Apply the relevant SOP for the declared symptoms.'),
    ],
    action: 'secondary',
  }
}

const clearance = (): NextStep => ({
  title: t('Clear for entry — record Primary Screening'),
  lead: t('No symptoms or risk flags were declared.'),
  steps: [
    t('Confirm identity against the passport/ID.'),
    t('Record the Primary Screening (observation + temperature) for the surveillance record.'),
    t('Clear the health pass and allow entry.'),
  ],
  action: 'primary',
})

/** What the officer does with the traveller; null while the declaration is not known. */
export function nextStepGuide(user: Partial<SessionRecord>, scanned: ScannedPass): NextStep | null {
  const port = wrongPort(user, scanned)
  if (port) return redirect(port)
  const { pass, enrichment, record, isRouted } = scanned
  if (enrichment !== 'inscope' || !record) return null
  if (record.is_flagged || hasDeclaredSymptoms(record)) return toSecondary(record)
  // Nobody enters on a pass that is used up, revoked or out of date, but the one who has just been recorded.
  const status = upper(pass.pass_status)
  return status === 'ISSUED' || (status === 'USED' && isRouted) ? clearance() : null
}
