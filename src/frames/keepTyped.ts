import { effectScope, onBeforeUnmount, ref, toValue, watch, watchEffect, type MaybeRefOrGetter } from 'vue'
import { readSignedInUser } from '@/access/session'
import { readJson, readText, removeKey, writeText } from '@/core/storage'
import { isSame, merge } from '@/db/merge'
import { plainCopy } from '@/db/operations'
import { t } from '@/i18n/displayLanguage'
import { dropOldestCaseFiles } from '@/sync/alerts/caseFileCache'

/** Nothing while the form is closed. */
type FormName = MaybeRefOrGetter<string | false | null | undefined>

/** A page that is hidden may never be seen again, and one that goes has no second for a database. */
const isPageGone = ref(false)
const look = ({ type }: Event) => void (isPageGone.value = type === 'pagehide' || document.hidden)
globalThis.document?.addEventListener('visibilitychange', look)
for (const event of ['pagehide', 'pageshow']) globalThis.window?.addEventListener(event, look)

/** Under its officer's number: phones go from hand to hand. */
const keyOf = (form: string, officerId: unknown) => `typed.${form}.${officerId}`
const withoutPasswords = (name: string, value: unknown) => (name === 'password' ? undefined : value)

const openForms = new Set<() => unknown>()

/** What whoever signs out should know, when an open form holds something that is not saved. */
export const typedNotice = (): string =>
  [...openForms].some((typed) => typed())
    ? t('What you have typed and not saved stays on this device until you sign in again.')
    : ''

/** What the signed-in officer had typed into a form when it went. It is given out once. */
export function takeTyped<Typed>(form: string): Typed | null {
  const key = keyOf(form, readSignedInUser().id)
  const typed = readJson<Typed>(key)
  removeKey(key)
  return typed
}

/**
 * Keeps what `typed` gives, null when nothing is typed, for as long as nobody sees the form: the page is hidden,
 * reloaded or ended, or the screen was left.
 */
export function keepWhileGone(form: FormName, typed: () => object | null): void {
  const { id } = readSignedInUser()
  if (!id) return
  const typedNow = () => (toValue(form) ? typed() : null)
  const isLeft = ref(false)
  let kept: { key: string; text: string } | null = null
  const isStillThere = () => kept !== null && readText(kept.key) === kept.text

  function forget(): void {
    if (kept && isStillThere()) removeKey(kept.key)
    kept = null
  }
  function keep(): void {
    // Given out meanwhile, it belongs to another form.
    if (kept && !isStillThere()) return
    const now = typedNow()
    if (!now) return forget()
    const key = keyOf(toValue(form) as string, id)
    // What was typed as new has got its number meanwhile.
    if (kept?.key !== key) forget()
    kept = { key, text: JSON.stringify(now, withoutPasswords) }
    // Copies of alerts can be had again.
    while (!writeText(kept.key, kept.text) && dropOldestCaseFiles());
  }
  // It outlives the screen: a save that was under way may still end well, and takes the text away. Nothing is typed
  // there any more: what differs later is what others have recorded.
  const scope = effectScope(true)
  const follow = () => {
    if (isLeft.value || isPageGone.value) keep()
    else forget()
    if (isLeft.value && !kept) scope.stop()
  }
  scope.run(() => watchEffect(follow, { flush: 'sync' }))
  openForms.add(typedNow)
  onBeforeUnmount(() => {
    isLeft.value = true
    openForms.delete(typedNow)
  })
}

/**
 * What is half typed is never lost: it is laid over `values` when its officer opens the form again, with whatever
 * else has changed in them meanwhile. One line in each form. It goes when the form is saved or given up, that is
 * when `isTyped` says no, or `form` is empty because a sheet was closed. Where an open form follows what others
 * record, `startedFrom` tells what it would hold if nothing had been typed.
 */
export function keepTyped(
  form: FormName,
  values: MaybeRefOrGetter<object>,
  isTyped?: () => boolean,
  startedFrom?: () => object,
): void {
  let from: object = {}
  watch(
    () => toValue(form),
    (name) => {
      from = plainCopy(toValue(values))
      const kept = name ? takeTyped<{ from: object; to: object }>(name) : null
      // A copy: what is typed from now on must not change what it is compared with.
      if (kept) Object.assign(toValue(values), plainCopy(merge(kept.from, kept.to, from)))
    },
    { immediate: true },
  )
  const isChanged = isTyped ?? (() => !isSame(from, toValue(values)))
  keepWhileGone(form, () => (isChanged() ? { from: startedFrom?.() ?? from, to: toValue(values) } : null))
}
