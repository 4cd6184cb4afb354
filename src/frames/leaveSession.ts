import type { Router } from 'vue-router'
import { endSession } from '@/access/session'
import { t } from '@/i18n/displayLanguage'
import { confirmDialog } from '@/ui/dialogs'
import { typedNotice } from './keepTyped'

/** The address changes before the page starts anew. */
const RELOAD_AFTER_MS = 100

/**
 * Signs out after asking. Unlike the menu's way out it keeps what lets this officer back in without a
 * network, and the PIN; every record stays in either case.
 */
export async function leaveSession(router: Router): Promise<void> {
  const isSure = await confirmDialog({
    title: t('Sign out of this session?'),
    message: typedNotice(),
    confirm: t('Sign Out'),
    danger: true,
  })
  if (!isSure) return
  endSession()
  await router.replace('/').catch(() => {})
  setTimeout(() => location.reload(), RELOAD_AFTER_MS)
}
