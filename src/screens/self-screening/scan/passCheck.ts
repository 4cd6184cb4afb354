import { computed, reactive } from 'vue'
import { readSignedInUser } from '@/access/session'
import type { PassSummary, SelfScreeningRecord } from '@/db/selfScreeningRecord'
import { t } from '@/i18n/displayLanguage'
import {
  canManagePass,
  INVALID_PASS,
  passVerdict,
  upper,
  type Enrichment,
  type PassVerdict,
} from '../passRules'
import { loadScreeningInScope, sendAction, UNREACHABLE, verifyHealthPass } from '../requests'
import { nextStepGuide, wrongPort } from './nextStep'

export interface PassCheckHost {
  ask: (question: { title: string; confirm: string; danger?: boolean }) => Promise<boolean>
  tell: (message: string, colour: 'success' | 'danger') => unknown
  beep: (isGood: boolean) => void
}

const NOTHING = {
  pass: null as PassSummary | null,
  verdict: null as PassVerdict | null,
  enrichment: 'none' as Enrichment,
  record: null as SelfScreeningRecord | null,
  isRouted: false,
  isChanging: false,
}

/** One pass from its token to the officer's decision. All that it shows belongs to the token checked last. */
export function createPassCheck({ ask, tell, beep }: PassCheckHost) {
  const check = reactive({
    state: 'none' as 'none' | 'verifying' | 'result' | 'unreachable' | 'unanswered',
    ...NOTHING,
  })
  let token = ''
  let latest = 0
  /** Passes that are being recorded. One that is held in view is scanned again at once. */
  const recording = reactive(new Set<string>())
  const isRouting = computed(() => recording.has(check.pass?.public_ref ?? ''))

  function showStatus(status: string | null | undefined): void {
    if (!check.pass) return
    check.pass.pass_status = status ?? null
    check.verdict = passVerdict(status)
  }

  async function enrich(number: number, reference: string): Promise<void> {
    const { state, record } = await loadScreeningInScope(reference)
    if (number !== latest) return
    Object.assign(check, { enrichment: state, record })
    // Another officer may have used or revoked the pass since.
    if (record?.pass_status) showStatus(record.pass_status)
  }

  async function loadDeclaration(): Promise<void> {
    check.enrichment = 'loading'
    await enrich(latest, check.pass!.public_ref)
  }

  async function verify(scanned: string): Promise<void> {
    const number = ++latest
    token = scanned
    Object.assign(check, NOTHING, { state: 'verifying' })
    const answer = await verifyHealthPass(scanned)
    if (number !== latest) return
    if (answer.outcome === 'unreachable' || answer.outcome === 'unanswered') {
      check.state = answer.outcome
      return
    }
    check.state = 'result'
    if (answer.outcome === 'invalid') {
      check.verdict = INVALID_PASS
      return beep(false)
    }
    check.pass = answer.pass
    showStatus(answer.pass.pass_status)
    beep(check.verdict?.kind === 'ok')
    await loadDeclaration()
  }

  const tryAgain = () => verify(token)

  /** Asks about the same pass again without taking away what is shown; that stays when no answer comes. */
  async function verifyAgain(): Promise<void> {
    if (!check.pass) return
    const number = ++latest
    const answer = await verifyHealthPass(token)
    if (number !== latest) return
    if (answer.outcome === 'invalid') Object.assign(check, NOTHING, { verdict: INVALID_PASS })
    if (answer.outcome !== 'valid') return
    check.pass = answer.pass
    showStatus(answer.pass.pass_status)
    await enrich(number, answer.pass.public_ref)
  }

  const user = () => readSignedInUser()
  const scanned = computed(() => (check.pass ? { ...check, pass: check.pass } : null))
  const guide = computed(() => scanned.value && nextStepGuide(user(), scanned.value))
  const port = computed(() => scanned.value && wrongPort(user(), scanned.value))
  const mayManage = computed(() => Boolean(check.pass && canManagePass(user(), check.pass, check.enrichment)))
  /** Recorded now or on an earlier scan, by whomever. */
  const isRecorded = computed(() => check.isRouted || Boolean(check.record?.linked_primary_screening_id))

  const isShown = (reference: string) => check.pass?.public_ref === reference

  /** Sends what the officer decided about the pass that was shown, even when the next one is scanned meanwhile. */
  async function decide(
    action: 'route' | 'use' | 'revoke',
    otherwise: string,
    done: (message: string | null) => void,
  ) {
    const { public_ref: reference, name_initial } = check.pass!
    const name = check.record?.full_name || name_initial || reference
    // Else the next traveller would be taken for the one who is recorded, or isn't.
    const say: PassCheckHost['tell'] = (message, colour) =>
      tell(isShown(reference) ? message : `${name}: ${message}`, colour)
    const outcome = { ...(await sendAction(reference, action)), say }
    if (outcome.done) {
      if (isShown(reference)) done(outcome.message)
      return outcome
    }
    say(outcome.message || t(otherwise), 'danger')
    // The refusal may mean that the pass is no longer what this screen says.
    if (isShown(reference) && outcome.message !== UNREACHABLE) await verifyAgain()
    return outcome
  }

  async function routeSelfScreening(): Promise<void> {
    const action = guide.value?.action
    const reference = check.pass?.public_ref
    if (!reference || !action || isRouting.value || isRecorded.value) return
    recording.add(reference)
    try {
      const title =
        action === 'secondary'
          ? t('Record Primary Screening and create a Secondary Screening referral for this traveller?')
          : t('Record Primary Screening and clear this traveller for entry?')
      const isAgreed = await ask({ title, confirm: t('Record') })
      // What the server said while the officer read the question may forbid it.
      if (!isAgreed || guide.value?.action !== action) return
      const outcome = await decide('route', 'Could not record the screening.', () => {
        check.isRouted = true
        // What was revoked or out of date stays so.
        if (upper(check.pass?.pass_status) === 'ISSUED') showStatus('USED')
      })
      if (outcome.done) outcome.say(outcome.message || t('Screening recorded.'), 'success')
    } finally {
      recording.delete(reference)
    }
  }

  async function applyPassAction(action: 'use' | 'revoke'): Promise<void> {
    const reference = check.pass?.public_ref
    if (!reference || check.isChanging) return
    check.isChanging = true
    try {
      const isAgreed = await ask(
        action === 'revoke'
          ? {
              title: t('Revoke this health pass? The traveller will need re-screening.'),
              confirm: t('Revoke'),
              danger: true,
            }
          : { title: t('Mark this pass as USED / cleared for entry?'), confirm: t('Use / clear') },
      )
      if (!isAgreed) return
      const outcome = await decide(action, 'Action failed.', () =>
        showStatus(action === 'revoke' ? 'REVOKED' : 'USED'),
      )
      if (!outcome.done) return
      outcome.say(action === 'revoke' ? t('Pass revoked') : t('Pass cleared (USED)'), 'success')
      await verifyAgain()
    } finally {
      if (isShown(reference)) check.isChanging = false
    }
  }

  function reset(): void {
    latest += 1
    Object.assign(check, NOTHING, { state: 'none' })
  }

  return {
    check,
    guide,
    port,
    mayManage,
    isRecorded,
    isRouting,
    verify,
    tryAgain,
    loadDeclaration,
    verifyAgain,
    routeSelfScreening,
    applyPassAction,
    reset,
  }
}

export type PassCheck = ReturnType<typeof createPassCheck>
