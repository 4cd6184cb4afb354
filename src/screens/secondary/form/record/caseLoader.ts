import { looksAfterArea } from '@/access/roles'
import { readSignedInUser } from '@/access/session'
import { resolveOwnCountryCode } from '@/core/deployment'
import { messageOf } from '@/core/errors'
import { dbGetByIndex } from '@/db/operations'
import type { CaseSymptom, ReferralNotification, SecondaryCase } from '@/db/recordTypes'
import { versionOf } from '@/db/recordVersion'
import { takeTyped } from '@/frames/keepTyped'
import { findReferral, findScreening, syncCaseOf } from '@/frames/referrals/referralSources'
import { CASE_LISTS, type CaseListName } from '@/records/caseFields'
import { currentCode, isFinished, LEGACY_ACTION_MAP, LEGACY_DISPOSITION_MAP } from '@/records/caseOutcome'
import { normaliseSyndromeCode } from '@/records/caseSyndromes'
import { discardAnalysis } from '../analysis/conclusions'
import { emptyCaseForm, resetCase, type CaseFormState, type KnownScreening } from '../caseFormState'
import { log } from '../caseLog'
import { defaultDestinationDistrict } from '../profile/destination'
import { caseToProfile, caseToVitals, isProfileSaved, yearOf } from '../profile/profileFields'
import {
  adoptReading,
  ensureSymptomRows,
  highFeverRow,
  preseedSigns,
  signsOfQuickCodes,
} from '../symptoms/symptomRows'
import { holdCase } from './caseUpload'
import { draftNameOf, draftOf, formNow, holdShown, layOver, type StoredDraft } from './formDraft'
import { activeOfficer } from './activeOfficer'

function isOfAnotherPoe({ notification }: CaseFormState): boolean {
  const user = readSignedInUser()
  const [own, theirs] = [user.poe_code, notification?.poe_code]
  if (!own || !theirs || own === theirs || looksAfterArea(user)) return false
  log('warn', `POE mismatch — user: ${own} notif: ${theirs}`)
  return true
}

/** What the first officer saw. */
function signsSeen({ primaryScreening }: CaseFormState): string[] {
  const told: unknown = primaryScreening?.quick_symptoms_json
  try {
    const codes: unknown = typeof told === 'string' ? JSON.parse(told) : told
    return Array.isArray(codes) ? signsOfQuickCodes(codes.map(String)) : []
  } catch {
    return []
  }
}

/** What was seen and measured at the desk, as marks of the form. */
function adoptScreening(state: CaseFormState): void {
  preseedSigns(state, signsSeen(state))
  adoptReading(state)
}

/** A referral from another phone tells who waits, even where the screening itself can't be had. */
function toldByReferral(referral: ReferralNotification): KnownScreening {
  const { gender, traveler_full_name, traveler_direction, quick_symptoms_json } = referral
  const { temperature_value, temperature_unit } = referral
  return {
    gender,
    traveler_full_name,
    traveler_direction,
    quick_symptoms_json,
    temperature_value,
    temperature_unit,
  } as KnownScreening
}

/** What the first officer wrote down saves the second one the typing. */
function prefill(state: CaseFormState, screening: KnownScreening): void {
  const { profile, vitals } = state
  const nationality = screening.traveler_nationality_country_code
  profile.traveler_full_name = screening.traveler_full_name || profile.traveler_full_name
  profile.traveler_gender = screening.gender || profile.traveler_gender
  if (screening.traveler_age_years) {
    profile.traveler_age_years = screening.traveler_age_years
    state.infantMode = screening.traveler_age_years <= 1
    profile._age_months = state.infantMode ? Math.round(screening.traveler_age_years * 12) : null
  }
  if (screening.traveler_dob) {
    profile.traveler_dob = screening.traveler_dob
    profile._birth_year = yearOf(screening.traveler_dob)
  }
  profile.travel_document_type = screening.travel_document_type ?? ''
  profile.travel_document_number = screening.travel_document_number ?? ''
  profile.traveler_nationality_country_code = nationality ?? ''
  if (nationality && nationality !== resolveOwnCountryCode()) profile.journey_start_country_code = nationality
  const { temperature_value, temperature_unit } = screening as Pick<SecondaryCase, 'temperature_value'> &
    Pick<SecondaryCase, 'temperature_unit'>
  if (!Number(temperature_value)) return
  vitals.temperature_value = Number(temperature_value)
  if (temperature_unit) vitals.temperature_unit = temperature_unit === 'F' ? 'F' : 'C'
}

const rowsOf = async <Name extends CaseListName>(name: Name, caseUuid: string) =>
  dbGetByIndex(CASE_LISTS[name], 'secondary_screening_id', caseUuid)

function showSymptoms(state: CaseFormState, rows: readonly CaseSymptom[]): void {
  for (const { client_uuid, symptom_code, is_present, onset_date, details } of rows) {
    if (symptom_code === 'other') {
      state.otherSymptom = { client_uuid: client_uuid || state.otherSymptom.client_uuid, text: details ?? '' }
      continue
    }
    if (symptom_code === 'low_grade_fever') {
      if (is_present === 1) state.symptoms.fever!.is_present = 1
      continue
    }
    const row = symptom_code === 'high_fever' ? highFeverRow(state) : state.symptoms[symptom_code]
    // A sign that only other applications know is kept as it came, or the next save would drop it.
    if (!row) state.symptoms[symptom_code] = { ...rows.find((each) => each.symptom_code === symptom_code)! }
    else Object.assign(row, { is_present, onset_date, details, ...(client_uuid ? { client_uuid } : {}) })
  }
}

/** Shows a stored case as it was saved. The first screening proposes only what nobody has answered yet. */
async function resume(state: CaseFormState, record: SecondaryCase): Promise<void> {
  const { client_uuid: caseUuid } = record
  const [symptoms, exposures, actions, countries, diseases] = await Promise.all([
    rowsOf('symptoms', caseUuid),
    rowsOf('exposures', caseUuid),
    rowsOf('actions', caseUuid),
    rowsOf('travel_countries', caseUuid),
    rowsOf('suspected_diseases', caseUuid),
  ])
  // The signs are never saved without one of them.
  if (symptoms.length) state.vitals.temperature_value = null
  holdCase(state, record)
  caseToProfile(state, record)
  caseToVitals(state, record)
  Object.assign(state.disposition, {
    syndrome_classification: normaliseSyndromeCode(record.syndrome_classification),
    risk_level: record.risk_level || '',
    final_disposition: currentCode(LEGACY_DISPOSITION_MAP, record.final_disposition || ''),
    officer_notes: record.officer_notes || '',
  })
  state.travelCountries = countries
  ensureSymptomRows(state)
  if (!isProfileSaved(record)) defaultDestinationDistrict(state)
  showSymptoms(state, symptoms)
  if (!symptoms.length) adoptScreening(state)
  else if (!symptoms.some(({ symptom_code }) => symptom_code.endsWith('fever'))) adoptReading(state)
  for (const { exposure_code, response, details } of exposures)
    state.exposures[exposure_code] = {
      exposure_code,
      response: response || 'UNKNOWN',
      details: details || state.exposures[exposure_code]?.details || null,
    }
  state.actions = actions.map((row) => ({
    ...row,
    action_code: currentCode(LEGACY_ACTION_MAP, row.action_code),
  }))
  state.suspectedDiseases = diseases.sort((one, other) => one.rank_order - other.rank_order)

  if (isFinished(record)) {
    log('log', `case is ${record.case_status}: view only`)
    state.viewOnly = true
    state.currentStep = 4
    state.furthestStep = 4
    return
  }
  if (record.case_status === 'IN_PROGRESS') state.furthestStep = record.symptoms_summary ? 3 : 2
}

/**
 * Lays the case as it is stored by now under an open form: what its officer has changed stays. Tells whether a
 * colleague's findings have ended the analysis that he had before him.
 */
export async function followStored(state: CaseFormState, record: SecondaryCase): Promise<boolean> {
  const { routeUuid, officerId, notification, primaryScreening } = state
  const fresh = Object.assign(emptyCaseForm(), { routeUuid, officerId, notification, primaryScreening })
  if (primaryScreening) prefill(fresh, primaryScreening)
  await resume(fresh, record)
  const { caseUuid, caseRecord, viewOnly, currentResult } = state
  const isOlder = caseRecord && versionOf(record) < versionOf(caseRecord)
  if (caseUuid !== record.client_uuid || viewOnly || isOlder) return false
  holdCase(state, record)
  layOver(state, formNow(fresh), state.shown, formNow(state))
  const isOver = Boolean(currentResult && !state.currentResult)
  // What had been concluded from it came back with the rest of the form.
  if (isOver) discardAnalysis(state)
  return isOver
}

interface LoaderParts {
  /** Opens a case on the held referral; false when it had one already. */
  openCase: () => Promise<boolean>
  /** Brings back the analysis of a resumed case. */
  analyseAgain: () => void
}

export function createCaseLoader(state: CaseFormState, { openCase, analyseAgain }: LoaderParts) {
  let underWay: { uuid: string; load: Promise<void> } | null = null
  let loads = 0

  async function prepare(uuid: string, userId: number, isCurrent: () => boolean): Promise<void> {
    const referral = await findReferral(uuid)
    if (!isCurrent()) return
    if (!referral) {
      log('warn', 'no such referral', uuid)
      state.notFound = true
      return
    }
    state.notification = referral
    state.poeMismatch = isOfAnotherPoe(state)
    const named = { ...referral, client_uuid: uuid }
    const [screening, stored] = await Promise.all([findScreening(referral), syncCaseOf(named, userId)])
    if (!isCurrent()) return
    state.primaryScreening = screening ?? toldByReferral(referral)
    prefill(state, state.primaryScreening)

    let record = stored
    if (!record) {
      // Opening a case forgets it.
      const typedName = draftNameOf(state)
      const mayOpen = ['OPEN', 'IN_PROGRESS'].includes(referral.status)
      if (!mayOpen) log('warn', `no case is opened on a referral that is ${referral.status}`)
      const isNew = mayOpen && (await openCase())
      if (!isCurrent()) return
      if (isNew) adoptScreening(state)
      else record = state.caseRecord
      if (!record) {
        holdShown(state)
        Object.assign(state.profile, typedName)
        return
      }
    }
    await resume(state, record)
    if (!isCurrent()) return
    const lastTyped = takeTyped<StoredDraft>(`case ${uuid}`)
    if (state.viewOnly) return
    const shown = formNow(state)
    const draft = lastTyped ?? draftOf(record, userId)
    layOver(state, shown, draft?.from ?? null, draft?.to ?? shown)
    analyseAgain()
  }

  async function load(uuid: string): Promise<void> {
    const mine = (loads += 1)
    const isCurrent = () => mine === loads
    resetCase(state)
    state.routeUuid = uuid
    const user = activeOfficer()
    state.officerId = user?.id ?? null
    try {
      if (user) await prepare(uuid, user.id!, isCurrent)
      else log('warn', 'AUTH FAILED')
    } catch (error) {
      log('error', 'the case could not be loaded', messageOf(error))
      if (isCurrent()) state.notFound = true
    } finally {
      if (isCurrent()) state.loading = false
    }
  }

  /**
   * Prepares the form for a referral. The page asks at every occasion: a case that is being edited is left
   * alone, and those who ask while it is loading share one load.
   */
  return async function _doInitPage(referralUuid: string, trigger: string): Promise<void> {
    const uuid = referralUuid.trim()
    if (!uuid) {
      log('warn', `no referral to load (${trigger})`)
      return
    }
    if (underWay?.uuid === uuid) return underWay.load
    const { routeUuid, caseRecord, viewOnly } = state
    // Who comes back to a case that he has finished finds it finished.
    if (routeUuid === uuid && caseRecord && (viewOnly || !isFinished(caseRecord))) return
    const mine = { uuid, load: load(uuid) }
    underWay = mine
    await mine.load
    if (underWay === mine) underWay = null
  }
}
