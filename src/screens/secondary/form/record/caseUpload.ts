import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { nowTimestamp } from '@/core/recordTime'
import type { SecondaryCase } from '@/db/recordTypes'
import { serverIdOf } from '@/db/serverCopy'
import { isFinished } from '@/records/caseOutcome'
import { transmitCase } from '@/sync/caseTransmission'
import type { CaseFormState, CaseSyncState } from '../caseFormState'
import { isCaseAnswered, uploadReport } from './uploadReport'

/** Takes a stored state of the open case as the one that the form goes on from. */
export function holdCase(state: CaseFormState, record: SecondaryCase): void {
  state.caseUuid = record.client_uuid
  state.caseRecord = { ...record, id: serverIdOf(record) }
}

const SENDING = 'Sending…'

/** The form's own uploads, one after every save. They never fail their caller. */
export function createCaseUpload(
  state: CaseFormState,
  showFinished: () => Promise<void>,
  follow: (record: SecondaryCase) => Promise<void>,
) {
  let runs = 0

  async function run(caseUuid: string, userId: number, force: boolean): Promise<void> {
    const tell = (report: Partial<CaseSyncState>) => {
      if (state.caseUuid === caseUuid) Object.assign(state.caseSyncState, report)
    }
    const transmission = await transmitCase(caseUuid, {
      userId,
      force,
      codes: 'checked',
      refusedAs: 'FAILED',
      onStep(step) {
        tell(step === 'header' ? { phase1: null, phase1Msg: SENDING } : { phase2: null, phase2Msg: SENDING })
      },
    })
    tell(uploadReport(transmission))
    if (isCaseAnswered(transmission.outcome)) tell({ lastRunAt: nowTimestamp() })
    // The answer may come when another traveller's case is open, or after another save.
    const { outcome, record } = transmission
    if (state.caseUuid !== caseUuid || !record || !state.caseRecord) return
    const isOver = isFinished(record) && !isFinished(state.caseRecord)
    // The traveller had a case already: this one has become part of it.
    if (record.client_uuid !== caseUuid) holdCase(state, record)
    if (outcome.kind === 'followed' || isOver) await showFinished()
    else if (isFinished(record)) holdCase(state, record)
    else await follow(record)
  }

  /** Sends the open case; with `force` even when the server has it as it is. */
  return async function syncCaseToServer(force = false): Promise<void> {
    const status = state.caseSyncState
    const { caseUuid } = state
    const { id: userId } = readSignedInUser()
    runs += 1
    Object.assign(status, { running: true, error: null })
    try {
      if (!isOnline())
        Object.assign(status, {
          phase1: 'skip',
          phase1Msg: 'Device offline',
          phase2: 'skip',
          phase2Msg: 'Device offline',
        })
      else if (!caseUuid) status.error = 'No case record loaded'
      else if (!userId) status.error = 'No auth user id'
      else await run(caseUuid, userId, force)
    } catch (error) {
      status.error = messageOf(error)
      // Nothing went out: the case is never sent without one of its lists.
      if (status.phase2Msg === SENDING)
        Object.assign(status, { phase2: 'fail', phase2Msg: `IDB child read failed: ${status.error}` })
    } finally {
      runs -= 1
      status.running = runs > 0
      status.lastRunAt ??= nowTimestamp()
    }
  }
}
