import type { RequestResult } from '@/core/http'
import type { CaseTransmission, CaseUploadOutcome } from '@/sync/caseTransmission'
import type { CaseSyncState } from '../caseFormState'

/** What the administrators' panel says of an upload. */

const asJson = (value: unknown): string => JSON.stringify(value ?? {})

function failureText({ failure, status, body }: RequestResult, why: string, unknown: string): string {
  if (failure === 'timeout') return 'Timed out'
  if (failure) return `Network: ${why}`
  if (body?.success === true)
    return (body.data as { id?: unknown } | null)?.id ? why : 'Server returned success=true but no id in data'
  const details = body?.error ? ` | ${asJson(body.error)}` : ''
  return `HTTP ${status}: ${body?.message || unknown}${details}`
}

const whyOf = (outcome: CaseUploadOutcome): string => ('why' in outcome ? outcome.why : '')

function headerReport({ requests, serverId, outcome }: CaseTransmission): Partial<CaseSyncState> {
  const { header } = requests
  if (!header) return { phase1: 'skip', phase1Msg: `Already on server — id=${serverId}` }
  const sent = { phase1Payload: header.body, phase1Resp: header.result.body }
  if ('step' in outcome && outcome.step === 'header')
    return { ...sent, phase1: 'fail', phase1Msg: failureText(header.result, outcome.why, 'Unknown error') }
  return { ...sent, phase1: 'ok', phase1Msg: `Created — server_id=${serverId}` }
}

function caseReport({ requests, outcome }: CaseTransmission): Partial<CaseSyncState> {
  if (outcome.kind === 'current') return { phase2: 'skip', phase2Msg: 'The server has the case as it is' }
  const result = requests.case?.result
  if (!result)
    return outcome.kind === 'unheard' && outcome.step === 'case'
      ? { phase2: 'fail', phase2Msg: `Network: ${outcome.why}` }
      : {}
  const phase2Resp = result.body
  switch (outcome.kind) {
    case 'stored': {
      const { data, meta } = result.body ?? {}
      const lists = asJson(meta?.child_tables_sync)
      return {
        phase2: 'ok',
        phase2Msg: `Synced — status=${data?.case_status} child_tables=${lists}`,
        phase2Resp,
      }
    }
    case 'stale':
      return {
        phase2: 'fail',
        phase2Msg: `Stale write detected — re-queued at v${outcome.version} (engine will retry)`,
        phase2Resp,
      }
    case 'followed':
      return {
        phase2: 'ok',
        phase2Msg:
          outcome.status === 'CLOSED'
            ? 'Server case was already CLOSED — local IDB reconciled'
            : `Reconciled to server state=${outcome.status}`,
        phase2Resp,
      }
    default:
      return { phase2: 'fail', phase2Msg: failureText(result, whyOf(outcome), 'Unknown'), phase2Resp }
  }
}

export function uploadReport(transmission: CaseTransmission): Partial<CaseSyncState> {
  const { outcome } = transmission
  if (outcome.kind === 'unsent') return { error: outcome.why }
  return { ...headerReport(transmission), ...caseReport(transmission) }
}

/** Whether the server has spoken about the whole case. */
export const isCaseAnswered = ({ kind }: CaseUploadOutcome): boolean =>
  ['stored', 'stale', 'followed'].includes(kind)
