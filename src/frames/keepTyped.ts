import { onUnmounted } from 'vue'
import { isForSignedInUser, readSignedInUser } from '@/access/session'
import { onPageEvent } from '@/core/pageEvents'
import { readJson, removeKey, writeJson } from '@/core/storage'

/**
 * What was typed into a form survives the reload with which the application answers a lost database. It is
 * laid over `values` at once; nobody but the same officer gets it back.
 */
export function keepTyped(form: string, values: object): void {
  const key = `typed.${form}`
  const kept = readJson<{ user_id: number; values: object }>(key, 'tab')
  removeKey(key, 'tab')
  if (kept && isForSignedInUser(kept)) Object.assign(values, kept.values)
  onUnmounted(
    onPageEvent('database-lost', () => writeJson(key, { user_id: readSignedInUser().id, values }, 'tab')),
  )
}
