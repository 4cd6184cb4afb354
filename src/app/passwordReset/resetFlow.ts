import { computed, onUnmounted, reactive } from 'vue'
import { requestJson, type ApiResponse, type RequestResult } from '@/core/http'
import { isOnline } from '@/core/online'
import { t } from '@/i18n/displayLanguage'

const RESET_TIMEOUT_MS = 15_000
const CODE_LENGTH = 6
const DEFAULT_COOLDOWN_S = 60

export type ResetStage = 'request' | 'verify' | 'reset' | 'done'

/** Everything that the server says of a refusal: the field messages, else the first detail with a text. */
export function resetErrorDetail(error: ApiResponse['error']): string {
  if (!error) return ''
  if (error.validation_errors) return Object.values(error.validation_errors).flat().join(' ')
  return error.reason || error.hint || error.message || ''
}

const CHARACTER_CLASSES = [/[a-z]/, /[A-Z]/, /[0-9]/, /[^a-zA-Z0-9]/]

export function passwordRules(password: string, confirmation: string) {
  const classes = CHARACTER_CLASSES.filter((pattern) => pattern.test(password)).length
  return [
    { text: t('12+ characters'), met: password.length >= 12 },
    { text: t('3 of: lower, UPPER, number, symbol'), met: classes >= 3 },
    { text: t('Both entries match'), met: confirmation !== '' && confirmation === password },
  ]
}

export const digitsOfCode = (typed: string): string => typed.replace(/\D/g, '').slice(0, CODE_LENGTH)

/** The three steps from a forgotten password to a new one. */
export function useResetFlow(serverUrl: () => string) {
  const flow = reactive({
    stage: 'request' as ResetStage,
    login: '',
    code: '',
    password: '',
    confirmation: '',
    passwordShown: false,
    busy: false,
    error: '',
    info: '',
    cooldown: 0,
    offline: false,
  })
  let timer: ReturnType<typeof setInterval> | undefined

  const rules = computed(() => passwordRules(flow.password, flow.confirmation))
  const isAcceptable = computed(() => rules.value.every(({ met }) => met))

  const stopCooldown = () => clearInterval(timer)
  function startCooldown(seconds: unknown): void {
    stopCooldown()
    flow.cooldown = Math.max(0, Math.floor(Number(seconds ?? DEFAULT_COOLDOWN_S)) || 0)
    if (flow.cooldown === 0) return
    timer = setInterval(() => {
      flow.cooldown -= 1
      if (flow.cooldown <= 0) stopCooldown()
    }, 1000)
  }

  function open(initialLogin: string): void {
    Object.assign(flow, {
      stage: 'request',
      login: initialLogin.trim(),
      code: '',
      password: '',
      confirmation: '',
      passwordShown: false,
      error: '',
      info: '',
      offline: !isOnline(),
    })
  }

  const postResetRequest = (step: string, body: Record<string, string>) => {
    flow.offline = !isOnline()
    return requestJson(`${serverUrl().replace(/\/$/, '')}/auth/password/${step}`, {
      body,
      headers: { 'X-Requested-With': 'XMLHttpRequest' },
      timeoutMs: RESET_TIMEOUT_MS,
    })
  }

  /** Sends one step; gives the refusal's text, or null when the server agreed. */
  async function send(
    step: string,
    body: Record<string, string>,
    refused: (answer: RequestResult) => string,
  ) {
    flow.busy = true
    try {
      const answer = await postResetRequest(step, body)
      if (answer.failure === 'timeout') flow.error = t('Request timed out. Check your connection.')
      else if (answer.failure) flow.error = t('Network error. Try again.')
      else if (answer.body?.success !== true) flow.error = refused(answer)
      else return answer.body
      return null
    } finally {
      flow.busy = false
    }
  }

  /** Clears the messages; true when `isReady`, else says what is missing. */
  function begin(isReady: boolean, missing: string): boolean {
    flow.error = isReady ? '' : t(missing)
    flow.info = ''
    return isReady && !flow.busy
  }

  async function requestResetCode(): Promise<void> {
    const login = flow.login.trim()
    if (!begin(login !== '', 'Enter your username or email.')) return
    flow.offline = !isOnline()
    if (flow.offline) {
      flow.error = t('You must be online to request a reset code.')
      return
    }
    const answer = await send(
      'forgot',
      { login },
      ({ body }) => body?.message || t('Could not send a reset code. Try again.'),
    )
    if (!answer) return
    flow.stage = 'verify'
    flow.info = 'If that account exists, a 6-digit code has been sent to the email on file.'
    startCooldown(answer.cooldown_secs)
  }

  async function verifyResetCode(): Promise<void> {
    const { code } = flow
    if (!begin(code.length === CODE_LENGTH, 'Enter the 6-digit code.')) return
    const answer = await send(
      'verify-code',
      { login: flow.login.trim(), code },
      ({ body }) => body?.message || resetErrorDetail(body?.error) || t('That code is invalid or expired.'),
    )
    if (answer) flow.stage = 'reset'
  }

  async function submitNewPassword(): Promise<void> {
    if (!begin(isAcceptable.value, 'Please meet all password requirements.')) return
    const { code, password, confirmation } = flow
    const answer = await send(
      'reset',
      { login: flow.login.trim(), code, password, password_confirmation: confirmation },
      ({ body }) => {
        const text = body?.message || resetErrorDetail(body?.error) || t('Could not update the password.')
        if (/expired|invalid|attempts/i.test(text)) flow.stage = 'verify'
        return text
      },
    )
    if (answer) flow.stage = 'done'
  }

  onUnmounted(stopCooldown)
  return {
    flow,
    rules,
    isAcceptable,
    open,
    stopCooldown,
    requestResetCode,
    verifyResetCode,
    submitNewPassword,
  }
}
