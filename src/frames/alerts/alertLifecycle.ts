import type { ApiResponse } from '@/core/http'
import type { AlertFollowup, FollowupStatus } from '@/db/alertTypes'
import type {
  Advisor,
  AlertComment,
  AlertEvidence,
  AlertPermission,
  BreachReport,
  CaseFile,
  CaseOutcome,
  CommsNotice,
  TimelineEvent,
} from '@/records/caseFile'

/** What became of a write. It never throws. */
export interface AlertWriteResult {
  /** Done, or kept to be sent as soon as the server can be reached. */
  ok: boolean
  queued?: boolean
  body?: ApiResponse | null
  /** The alert can't be closed yet; `blockers` hold it open. Nothing was said to the officer. */
  blocked?: boolean
  blockers?: AlertFollowup[]
  /** Somebody else has changed the alert meanwhile. */
  conflict?: boolean
  /** There was nothing left to do. */
  alreadyClosed?: boolean
}

export interface LoadFailure {
  message: string
  /** 0 without an answer. */
  status: number
  detail: ApiResponse['error']
}

interface CloseRequest {
  close_category?: string | null
  close_note?: string | null
  merged_into_alert_id?: number | string | null
  override_blocking_followups?: boolean | 0 | 1
  override_reason?: string
}
export interface BlockerResolution {
  resolution: 'COMPLETED' | 'NOT_APPLICABLE'
  reason: string
  evidence_ref?: string | null
}
interface EvidenceRecord {
  category?: string
  title?: string
  description?: string | null
  file_ref?: string | null
  file_mime?: string | null
  file_size_bytes?: number | null
  external_url?: string | null
  visibility?: string
}

export interface AlertActions {
  acknowledge: () => Promise<AlertWriteResult>
  /** With an outcome that is recorded first. Refused for its own sake, it does not keep the alert open. */
  close: (request?: CloseRequest, outcome?: CaseOutcome | null) => Promise<AlertWriteResult>
  reopen: (reason: string) => Promise<AlertWriteResult>
  reassign: (to: {
    owner_user_id: number
    level?: string | null
    reason?: string
  }) => Promise<AlertWriteResult>
  escalate: (to: { to_level: string; reason: string; notify?: boolean }) => Promise<AlertWriteResult>
  declarePheic: (reason: string) => Promise<AlertWriteResult>
  addFollowup: (followup: AlertFollowup) => Promise<AlertWriteResult>
  updateFollowup: (
    followupId: number | string,
    changes: { status: FollowupStatus; reason?: string },
  ) => Promise<AlertWriteResult>
  resolveBlocker: (followupId: number | string, resolution: BlockerResolution) => Promise<AlertWriteResult>
  resolveAllBlockers: (resolution: BlockerResolution) => Promise<{ ok: boolean; resolved: number }>
  recordOutcome: (outcome: CaseOutcome) => Promise<AlertWriteResult>
  postComment: (
    text: string,
    options?: { parent_id?: number | null; visibility?: string },
  ) => Promise<AlertWriteResult>
  addEvidence: (evidence: EvidenceRecord) => Promise<AlertWriteResult>
  logBreach: (report: BreachReport) => Promise<AlertWriteResult>
}

/**
 * One alert, with what is known of it and all that can be done to it. It belongs to its alert for good, so a
 * write reaches that alert however late it starts. Its members can be read in a template as they are.
 */
export interface AlertLifecycle extends AlertActions {
  readonly id: number

  /** A load that the officer asked for is running. */
  readonly loading: boolean
  /** The same, with nothing to show meanwhile. */
  readonly loadingFresh: boolean
  readonly lastError: LoadFailure | null
  /** The copy kept on the device is shown. */
  readonly isStale: boolean
  readonly cachedAt: string | null
  readonly isOnline: boolean
  readonly caseFile: CaseFile | null
  readonly advisor: Advisor | null
  readonly followups: readonly AlertFollowup[]
  readonly blockers: readonly AlertFollowup[]
  readonly timeline: readonly TimelineEvent[]
  readonly comments: readonly AlertComment[]
  readonly evidence: readonly AlertEvidence[]
  readonly outcome: CaseOutcome | null
  readonly breachReports: readonly BreachReport[]
  readonly permissions: Partial<Record<AlertPermission, boolean>>
  /** Null until the server has listed them. */
  readonly commsInbox: readonly CommsNotice[] | null
  /** Writes that wait for the server: of all alerts, and of this one. */
  readonly outboxPending: number
  readonly queuedForThisAlert: number
  /** Whether this device raised the alert. It forbids nothing. */
  readonly isWritableHere: boolean
  readonly isReadOnlyByDevice: boolean

  loadCaseFile: (options?: { silent?: boolean }) => Promise<CaseFile | null>
  loadAdvisor: () => Promise<Advisor | null>
  /** False when the server did not list them. */
  loadCommsInbox: () => Promise<boolean>
}
