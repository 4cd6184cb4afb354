import { reactive } from 'vue'
import type { RequestResult } from '@/core/http'
import type { SelfScreeningRecord } from '@/db/selfScreeningRecord'
import { t, tWith } from '@/i18n/displayLanguage'
import { fetchScreening, isNotFound, recordIn, sendAction, type OfficerAction } from '../requests'
import { keepSummaryOf, readCachedSummary, toPartialRecord } from '../summaries'

type DetailAction = Exclude<OfficerAction, 'route'>

interface ActionWords {
  question?: string
  confirm?: string
  danger?: boolean
  success: string
}

const ACTION_WORDS: Readonly<Record<DetailAction, ActionWords>> = {
  acknowledge: {
    question: 'Acknowledge this flagged-traveller alert?',
    confirm: 'Acknowledge',
    success: 'Alert acknowledged',
  },
  close: { success: 'Alert closed' },
  use: {
    question: 'Mark this health pass as USED / cleared for entry?',
    confirm: 'Use / clear',
    success: 'Pass cleared (USED)',
  },
  revoke: {
    question: 'Revoke this health pass? The traveller will need re-screening.',
    confirm: 'Revoke',
    danger: true,
    success: 'Pass revoked',
  },
}

/** What an action makes of the record, for the time until the server's own copy is here. */
function withAction(record: SelfScreeningRecord, action: DetailAction, note?: string): SelfScreeningRecord {
  if (action === 'use') return { ...record, pass_status: 'USED' }
  if (action === 'revoke') return { ...record, pass_status: 'REVOKED' }
  if (action === 'acknowledge') return { ...record, alert: { ...record.alert, status: 'ACKNOWLEDGED' } }
  return { ...record, alert: { ...record.alert, status: 'CLOSED', close_note: note } }
}

export interface DetailHost {
  ask: (question: { title: string; confirm: string; danger?: boolean }) => Promise<boolean>
  tell: (message: string, colour: 'success' | 'danger') => unknown
  changed: () => void
}

/** One traveller's self-screening: the device's summary at once, then the server's record. */
export function createScreeningDetail({ ask, tell, changed }: DetailHost) {
  const detail = reactive({
    reference: null as string | null,
    record: null as SelfScreeningRecord | null,
    isLoading: false,
    isActing: false,
    notice: '',
  })
  let latest = 0

  function failureNotice(answer: RequestResult): string {
    const isAway = answer.failure !== null
    if (detail.record && !detail.record._partial)
      return t('Not updated — showing the record as it was loaded before.')
    if (detail.record)
      return isAway
        ? t('Showing cached summary — reconnect for full record.')
        : t('Showing cached summary — full record offline.')
    if (isAway) return t('Offline — full record unavailable. Reconnect to view details.')
    return isNotFound(answer) ? t('Record not found.') : t('Could not load record.')
  }

  async function load(): Promise<void> {
    const { reference } = detail
    if (!reference) return
    const number = ++latest
    Object.assign(detail, { isLoading: true, notice: '' })
    const request = fetchScreening(reference)
    const summary = detail.record ? null : await readCachedSummary(reference)
    if (number !== latest) return
    if (summary) detail.record = toPartialRecord(summary)
    const answer = await request
    if (number !== latest) return
    detail.isLoading = false
    const record = recordIn(answer)
    if (record) detail.record = record
    else detail.notice = failureNotice(answer)
  }

  /** Null closes it. */
  async function open(reference: string | null): Promise<void> {
    latest += 1
    Object.assign(detail, { reference, record: null, notice: '', isLoading: false })
    await load()
  }

  /** Null when it is done; else why not. */
  async function send(action: DetailAction, note?: string): Promise<string | null> {
    const reference = detail.reference!
    const isShown = () => detail.reference === reference
    const outcome = await sendAction(reference, action, note)
    if (!outcome.done) {
      // The refusal may mean that somebody else has decided.
      if (outcome.status && isShown()) void load()
      return outcome.message || tWith('Action failed ({status}).', { status: outcome.status })
    }
    tell(t(ACTION_WORDS[action].success), 'success')
    if (isShown() && detail.record) {
      detail.record = withAction(detail.record, action, note)
      await load()
      if (isShown()) await keepSummaryOf(reference, detail.record)
    }
    changed()
    return null
  }

  /** Asks the officer, unless the action has asked for something itself. Null when it is done or was not wanted. */
  async function act(action: DetailAction, note?: string): Promise<string | null> {
    if (!detail.reference || detail.isActing) return null
    detail.isActing = true
    try {
      const { question, confirm = '', danger } = ACTION_WORDS[action]
      if (question && !(await ask({ title: t(question), confirm: t(confirm), danger }))) return null
      return await send(action, note)
    } finally {
      detail.isActing = false
    }
  }

  return { detail, open, load, act }
}
