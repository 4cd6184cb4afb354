import type { ApiResponse } from '@/core/http'
import type { AlertFollowup } from '@/db/alertTypes'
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
import type { AlertActions } from './alertActions'

export interface LoadFailure {
  message: string
  /** 0 without an answer. */
  status: number
  detail: ApiResponse['error']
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
