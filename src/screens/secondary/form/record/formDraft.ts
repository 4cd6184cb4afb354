import { markRaw } from 'vue'
import { readJson, removeKey, writeJson } from '@/core/storage'
import { contradictions, foundSince, isSame, merge, withArrived } from '@/db/merge'
import { plainCopy } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { noteForOfficer, noteFound } from '@/sync/caseNotices'
import type { CaseFormState } from '../caseFormState'
import { profileToCase, temperatureToCase } from '../profile/profileFields'
import type { ProfileForm } from '../profile/profileForm'

/** What officers typed and did not save, kept with the case until it is finished, for each of them alone. */

/** Groups of fields: what a draft of an older build lacks keeps its value. */
const GROUPS = ['profile', 'vitals', 'otherSymptom', 'officerOverride', 'disposition'] as const
const VALUES = [
  'otherPurpose',
  'airlineChoice',
  'infantMode',
  'destinationAutoFilled',
  'travelCountries',
  'exposures',
  'suspectedDiseases',
  'actions',
  'furthestStep',
] as const
const KEPT = [...GROUPS, ...VALUES]

export type FormDraft = Pick<CaseFormState, (typeof KEPT)[number] | 'symptoms'>

/** What the form holds of the case now. */
export function formNow(state: CaseFormState): FormDraft {
  const kept = Object.fromEntries(KEPT.map((name) => [name, state[name]])) as unknown as FormDraft
  const assessed = Object.entries(state.symptoms).filter(([, { is_present }]) => is_present !== null)
  // As it is stored: the same reading typed again is no entry, and takes nothing of a colleague's back.
  const { temperature_value: typed } = state.vitals
  const vitals = { ...state.vitals, temperature_value: Number(typed) || typed }
  return plainCopy({ ...kept, vitals, symptoms: Object.fromEntries(assessed) })
}

/** The parts of the form that a save stores. */
export function partsNow<Name extends keyof FormDraft>(state: CaseFormState, ...names: Name[]) {
  const now = formNow(state)
  return Object.fromEntries(names.map((name) => [name, now[name]])) as Pick<FormDraft, Name>
}

export interface StoredDraft {
  /** What the form showed before the officer typed. */
  from: object | null
  to: FormDraft
  /** False when its officer has only looked at the case. Older builds didn't say. */
  is_typed?: boolean
}

/** What an officer enters, without what follows from an analysis or a save by itself. */
function entriesIn(form: object) {
  const { suspectedDiseases: _, furthestStep: _step, disposition, ...entries } = form as FormDraft
  const { officer_notes, final_disposition, is_automatic } = disposition
  return { ...entries, officer_notes, final_disposition: is_automatic ? '' : final_disposition }
}

function draftNow(state: CaseFormState, from = state.shown): StoredDraft {
  const to = formNow(state)
  return { from, to, is_typed: !from || !isSame(entriesIn(from), entriesIn(to)) }
}

/** Under its officer's number: phones and cases go from hand to hand. */
export const takeDraft = (state: CaseFormState, from = state.shown): Record<number, StoredDraft> => ({
  [state.officerId!]: draftNow(state, from),
})

/** Null when the form shows the case as it is stored, and no draft that is kept with it says anything else. */
export function unsavedDraft(state: CaseFormState): StoredDraft | null {
  const draft = draftNow(state)
  const kept = state.caseRecord && draftOf(state.caseRecord, state.officerId!)
  return draft.is_typed || (kept && kept.is_typed !== false) ? draft : null
}

/** What this officer had typed when he left the case. Older builds kept the form alone. */
export function draftOf({ form_draft }: SecondaryCase, officerId: number): StoredDraft | null {
  const draft = form_draft?.[officerId] as StoredDraft | FormDraft | undefined
  if (!draft) return null
  return 'to' in draft ? draft : { from: null, to: draft }
}

/** What the form shows now is nothing that its officer has typed. */
export function holdShown(state: CaseFormState): void {
  state.shown = markRaw(formNow(state))
}

/** Profile and reading as a case says them, whichever way they were typed. */
const entered = (form: FormDraft) => ({ ...profileToCase(form), ...temperatureToCase(form) })

/** Shows `fresh` with everything on top that was changed from one state of the form to another. */
export function layOver(state: CaseFormState, fresh: FormDraft, from: object | null, to: FormDraft): void {
  const merged = merge(from, to, fresh)
  const { caseUuid, officerId: userId, caseRecord } = state
  if (caseUuid) {
    noteFound(caseUuid, userId, foundSince(to, merged))
    const [was, there] = [{ ...fresh, ...from }, entered(fresh)]
    // What he has saved himself, in another form of this case, is no colleague's.
    const own = { ...was, ...(caseRecord && draftOf(caseRecord, userId!)?.to) }
    const known = withArrived(entered(was), entered(own), there)
    // His next save replaces what a colleague has entered since.
    if (contradictions(known, entered(merged), there).length)
      noteForOfficer({ kind: 'contradicted', caseUuid, userId })
  }
  // Where nothing changes, no row moves under the officer's finger.
  if (!isSame(merged, formNow(state))) applyDraft(state, plainCopy(merged))
  state.shown = markRaw(fresh)
}

/** Lays a draft over a form that shows the case as it is stored. */
function applyDraft(state: CaseFormState, draft: Partial<FormDraft>): void {
  // What says the same stays as it is being typed.
  const now = formNow(state)
  for (const name of GROUPS) if (!isSame(draft[name], now[name])) Object.assign(state[name], draft[name])
  for (const name of VALUES) if (name in draft) Object.assign(state, { [name]: draft[name] })
  // No row changes that stays as it is: an analysis that was made from it still holds.
  for (const [code, row] of Object.entries(state.symptoms))
    Object.assign(row, draft.symptoms?.[code] ?? { is_present: null })
  for (const [code, row] of Object.entries(draft.symptoms ?? {})) state.symptoms[code] ??= row
}

interface DraftName {
  officer_id: number | null
  traveler_full_name?: string
  traveler_gender?: string
  traveler_age_years?: number | null
}

const nameKey = (referralUuid: string) => `ss_draft_name_${referralUuid}`

/** Until a case is open, the name is all that is kept, and only while this tab lives. */
export function keepDraftName({ officerId, routeUuid, profile }: CaseFormState): void {
  const { traveler_full_name, traveler_gender, traveler_age_years } = profile
  writeJson(
    nameKey(routeUuid),
    {
      officer_id: officerId,
      traveler_full_name,
      traveler_gender,
      traveler_age_years: traveler_age_years ?? null,
    } satisfies DraftName,
    'tab',
  )
}

export function draftNameOf({ officerId, routeUuid }: CaseFormState): Partial<ProfileForm> {
  const { officer_id, ...typed } = readJson<DraftName>(nameKey(routeUuid), 'tab') ?? {}
  return officer_id === officerId
    ? Object.fromEntries(Object.entries(typed).filter(([, value]) => value || value === 0))
    : {}
}

export const forgetDraftName = (referralUuid: string): boolean => removeKey(nameKey(referralUuid), 'tab')
