/*
 * Holds the reactive state of the sign-in card and runs one attempt at a time. `signIn` checks the
 * fields, asks `signInWith`, and then either hands the session record to the caller's callback or
 * puts the reason on the form. While the component is mounted, the network plugin and the window's
 * events keep `offline` current; the flag does not hold back an attempt.
 */
import { onMounted, onUnmounted, reactive } from 'vue'
import type { SessionRecord } from '@/access/session'
import { signInWith } from '@/access/signIn'
import { isOnline } from '@/core/online'
import { t } from '@/i18n/displayLanguage'
import { subscribe } from '@/plugins/network'

export interface SignInForm {
  login: string
  password: string
  passwordShown: boolean
  busy: boolean
  error: string
  detail: string
  offline: boolean
}

/** State and rules of the sign-in card. */
export function useSignInForm(signedIn: (record: SessionRecord) => Promise<void>) {
  const form: SignInForm = reactive({
    login: '',
    password: '',
    passwordShown: false,
    busy: false,
    error: '',
    detail: '',
    offline: !isOnline(),
  })

  function clearMessage(): void {
    form.error = ''
    form.detail = ''
  }

  async function signIn(): Promise<void> {
    if (form.busy) return
    clearMessage()
    const login = form.login.trim()
    const { password } = form
    if (!login || !password) {
      form.error = t('Please enter your username and password.')
      return
    }
    // Set only after the checks, so their early return cannot leave the form locked; the `finally`
    // below releases it on success, refusal and exception alike.
    form.busy = true
    try {
      const outcome = await signInWith(login, password)
      if ('record' in outcome) {
        // The fields are emptied only once the callback has resolved; if it rejects, the entries
        // stay.
        await signedIn(outcome.record)
        Object.assign(form, { login: '', password: '', passwordShown: false })
        return
      }
      // A refusal is in the server's own words.
      const say = outcome.refused ? String : t
      form.error = say(outcome.error)
      form.detail = say(outcome.detail)
      // After a failure that is not a refusal the password stays, so the officer can try again
      // without typing it.
      if (outcome.refused) form.password = ''
    } finally {
      form.busy = false
    }
  }

  const online = () => (form.offline = false)
  const offline = () => (form.offline = true)
  let unsubscribe = () => {}
  onMounted(() => {
    unsubscribe = subscribe(({ connected }) => (form.offline = !connected))
    window.addEventListener('online', online)
    window.addEventListener('offline', offline)
  })
  onUnmounted(() => {
    unsubscribe()
    window.removeEventListener('online', online)
    window.removeEventListener('offline', offline)
  })

  return { form, signIn, clearMessage }
}
