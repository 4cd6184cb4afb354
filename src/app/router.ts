import { createRouter } from '@ionic/vue-router'
import { isNavigationFailure, NavigationFailureType } from 'vue-router'
import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import { t } from '@/i18n/displayLanguage'
import { presentToast } from '@/ui/toast'
import { routeGuard } from './guard'
import { signEntry, signNewEntry } from './historyEntries'
import { historyForKit } from './historyForKit'
import { ROUTES } from './routes'

const NOTICE_MS = 8000

export const router = createRouter({ history: historyForKit(), routes: [...ROUTES] })
signNewEntry()
router.beforeEach(routeGuard)
router.afterEach((_to, _from, failure) => {
  // Whoever signs in where his first screen is open already has not moved, and yet it is his now.
  if (!failure || isNavigationFailure(failure, NavigationFailureType.duplicated)) signEntry()
})

// A screen's code loads at its first visit: without a network, or with a newer version on the server, it can't.
router.onError((error: unknown, { fullPath }) => {
  console.warn(`[router] ${fullPath} could not be opened:`, messageOf(error))
  const reload = { text: t('Reload'), handler: () => location.assign(fullPath) }
  void presentToast(t('This screen could not be loaded. Check the connection and try again.'), {
    color: 'warning',
    position: 'bottom',
    duration: NOTICE_MS,
    // Offline there might be no page to come back to.
    buttons: isOnline() ? [reload] : [],
  })
})
