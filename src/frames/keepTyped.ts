import { onUnmounted } from 'vue'
import { readSignedInUser } from '@/access/session'
import { onPageEvent } from '@/core/pageEvents'
import { readJson, removeKey, writeJson } from '@/core/storage'

/**
 * What was typed into a form survives the reload with which the application answers a lost database. It is
 * laid over `values` at once; nobody but the same officer gets it back. With `isTyped` it survives every other
 * reload too, such as that of a page which the phone ended in the background.
 */
export function keepTyped(form: string, values: object, isTyped?: () => boolean): void {
  // Whoever opened the form types in it; by the time it is kept, the session may have ended.
  const key = `typed.${form}.${readSignedInUser().id ?? ''}`
  Object.assign(values, readJson<object>(key, 'tab'))
  removeKey(key, 'tab')
  const keep = () => {
    if (isTyped?.() ?? true) writeJson(key, values, 'tab')
  }
  const keepWhileHidden = () => {
    if (document.visibilityState === 'hidden') keep()
    else removeKey(key, 'tab')
  }
  const unfollow = onPageEvent('database-lost', keep)
  if (isTyped) document.addEventListener('visibilitychange', keepWhileHidden)
  onUnmounted(() => {
    unfollow()
    document.removeEventListener('visibilitychange', keepWhileHidden)
  })
}
