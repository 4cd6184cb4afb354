import { markRaw } from 'vue'
import { messageOf } from '@/core/errors'
import { makeRecordEnvelope } from '@/db/envelope'
import { dbGet } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { hasFinished } from '@/records/caseOfficers'
import { isFinished } from '@/records/caseOutcome'
import { keepFormDraft, openCaseOn, saveCase, type CaseSave, type SavedCase } from '@/records/caseSave'
import { noteForOfficer } from '@/sync/caseNotices'
import type { CaseFormHost } from '../caseFormHost'
import type { CaseFormState, StepNumber } from '../caseFormState'
import { log } from '../caseLog'
import { defaultDestinationDistrict } from '../profile/destination'
import { profileFaults } from '../profile/profileChecks'
import { profileToCase, temperatureToCase } from '../profile/profileFields'
import { buildSymptomRecords, ensureSymptomRows, isTemperatureSound } from '../symptoms/symptomRows'
import { holdCase } from './caseUpload'
import { forgetDraftName, partsNow, takeDraft, type FormDraft } from './formDraft'
import { activeOfficer, SESSION_EXPIRED } from './activeOfficer'

const NOT_SAVED = 'Could not save. Please try again.'

export function goToStep(state: CaseFormState, step: StepNumber): void {
  state.currentStep = step
  if (state.furthestStep < step) state.furthestStep = step
}

export interface CaseChanges extends Pick<CaseSave, 'fields' | 'lists' | 'referral' | 'alert'> {
  /** The parts of the form that are stored with it; the others are kept as a draft. */
  parts?: Partial<FormDraft>
}

export interface StepSaves {
  /** Opens a case on the held referral. False when the referral had one: that one is held then. */
  openCase: () => Promise<boolean>
  saveStep1AndNext: () => Promise<void>
  saveStep2AndNext: () => Promise<void>
  /**
   * Stores changes of the open case, made when the form shows what others have entered by now. Null when there are
   * none after that, or when another case was opened, or this one finished, meanwhile.
   */
  save: (changes: () => CaseChanges | null) => Promise<SavedCase | null>
  /** Runs a save by itself, for an officer who is still signed in. */
  whileBusy: (work: () => Promise<void>) => Promise<void>
}

interface SaveParts {
  startUpload: () => void
  showFinished: () => Promise<void>
  /** Lays the case as it is stored by now under the form. */
  follow: (record: SecondaryCase) => Promise<void>
}

/** What the form writes before the disposition. The device comes first; the server hears of it afterwards. */
export function createStepSaves(
  state: CaseFormState,
  { tell }: Pick<CaseFormHost, 'tell'>,
  { startUpload, showFinished, follow }: SaveParts,
): StepSaves {
  let openCaseLock = false

  async function openCase(): Promise<boolean> {
    if (openCaseLock) {
      log('warn', 'openCase() called while openCaseLock=true — skipping (duplicate concurrent call)')
      return false
    }
    openCaseLock = true
    try {
      const user = activeOfficer()
      if (!user) throw new Error('No auth')
      const { notification, primaryScreening, routeUuid } = state
      if (!notification) throw new Error('The loader must hold the referral before a case can be opened')
      const record = makeRecordEnvelope(user, {})
      const now = record.created_at
      const opened = await openCaseOn(
        {
          held: notification,
          fields: { status: 'IN_PROGRESS', opened_at: now, assigned_user_id: user.id ?? null },
        },
        {
          ...record,
          primary_screening_id: notification.primary_screening_id,
          notification_id: routeUuid,
          opened_by_user_id: user.id ?? null,
          case_status: 'IN_PROGRESS',
          traveler_gender: primaryScreening?.gender ?? 'UNKNOWN',
          opened_at: now,
          opened_timezone: Intl.DateTimeFormat().resolvedOptions().timeZone || null,
          dispositioned_at: null,
          closed_at: null,
        },
      )
      // Another referral may have been opened meanwhile; the case is stored and waits for its own.
      if (state.routeUuid !== routeUuid) return true
      holdCase(state, opened.record)
      state.notification = opened.referral
      forgetDraftName(routeUuid)
      ensureSymptomRows(state)
      defaultDestinationDistrict(state)
      startUpload()
      return opened.isNew
    } catch (error) {
      log('error', 'openCase() FAILED', messageOf(error))
      throw error
    } finally {
      openCaseLock = false
    }
  }

  async function save(changes: () => CaseChanges | null): Promise<SavedCase | null> {
    if (!state.caseRecord) await openCase()
    const stored = state.caseUuid && (await dbGet(STORES.SECONDARY_SCREENINGS, state.caseUuid))
    // An upload may have brought a colleague's findings: they are no change of this officer's.
    if (stored && !isFinished(stored)) await follow(stored)
    const held = state.caseRecord
    if (!held) throw new Error('No case is open')
    const changed = changes()
    if (!changed) return null
    const { parts, fields, ...rest } = changed
    // What is stored is no change any more: a colleague may make something else of it.
    const shown = { ...state.shown, ...parts }
    const form_draft = parts && takeDraft(state, shown)
    const saved = await saveCase({ held, ...rest, fields: { ...fields, ...(form_draft && { form_draft }) } })
    if (state.caseUuid !== held.client_uuid) return null
    if (!saved.isSaved) {
      const { record } = saved
      // What was entered before is in that case by now.
      if (record.client_uuid !== held.client_uuid) holdCase(state, record)
      if (!isFinished(record)) return save(changes)
      // Nothing was written over it. A second tap on this form's own ending is nobody's loss.
      if (isFinished(held)) return null
      const userId = activeOfficer()?.id ?? null
      // He may have finished it in another tab.
      if (!hasFinished(userId, record)) {
        await keepFormDraft({ ...held, form_draft: takeDraft(state) }).catch(() => {})
        noteForOfficer({ kind: 'overtaken', caseUuid: record.client_uuid, userId })
      }
      await showFinished()
      return null
    }
    state.shown = markRaw(shown)
    // An upload that has read the case before this has nothing more to say.
    holdCase(state, saved.record)
    if (!isFinished(saved.record)) await follow(saved.record)
    if (saved.referral) state.notification = saved.referral
    return saved
  }

  async function whileBusy(work: () => Promise<void>): Promise<void> {
    if (!activeOfficer()) {
      tell(SESSION_EXPIRED)
      return
    }
    if (state.busy) return
    state.busy = true
    try {
      await work()
    } finally {
      state.busy = false
    }
  }

  function noteProfileErrors(): boolean {
    state.profileErrors = profileFaults(state.profile)
    return Object.keys(state.profileErrors).length > 0
  }

  const saveStep1AndNext = () =>
    whileBusy(async () => {
      if (noteProfileErrors()) return
      try {
        const saved = await save(() => ({
          fields: { ...profileToCase(state), case_status: 'IN_PROGRESS' },
          lists: { travel_countries: state.travelCountries.filter(({ country_code }) => country_code) },
          parts: partsNow(state, 'profile', 'otherPurpose', 'airlineChoice', 'infantMode', 'travelCountries'),
        }))
        if (!saved) return
        goToStep(state, 2)
        startUpload()
      } catch (error) {
        log('error', 'saveStep1AndNext failed', messageOf(error))
        tell(NOT_SAVED)
      }
    })

  const saveStep2AndNext = () =>
    whileBusy(async () => {
      if (!isTemperatureSound(state)) return
      try {
        const saved = await save(() => ({
          fields: { ...temperatureToCase(state), case_status: 'IN_PROGRESS' },
          lists: { symptoms: buildSymptomRecords(state) },
          parts: partsNow(state, 'vitals', 'symptoms', 'otherSymptom'),
        }))
        if (!saved) return
        startUpload()
      } catch (error) {
        // The marks stay in the form, and its disposition writes them again.
        log('warn', 'saveStep2AndNext could not write', messageOf(error))
      }
      goToStep(state, 3)
    })

  return { openCase, saveStep1AndNext, saveStep2AndNext, save, whileBusy }
}
