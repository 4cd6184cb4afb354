/* The start-up, top to bottom: the one place that says what starts when. */
import './ui/base.css'
import { IonicVue } from '@ionic/vue'
import { createApp } from 'vue'
import App from './app/App.vue'
import { initPwa } from './app/installation'
import { router } from './app/router'
import { defaultServerAddress, deployment } from './core/deployment'
import { messageOf } from './core/errors'
import { onPageEvent } from './core/pageEvents'
import { installRequestCounter } from './core/requestCount'
import { startTranslation } from './i18n/displayLanguage'
import { installPageTranslation } from './i18n/pageTranslation'
import { nativePlatform } from './plugins/platform'
import { countActivityAhead } from './records/officerActivity'
import { installCountries } from './services/countries/countries'
import { installGeoTree } from './services/geoTree/geoTree'
import { installPoeBundle } from './services/poe/poeBundle'
import { followPoeNames } from './services/poe/poeNames'
import { confirmBundleStarted, startOtaUpdates } from './services/updates/otaUpdate'
import { dropStrayTaps } from './ui/doubleTap'

dropStrayTaps()
installPageTranslation()
startOtaUpdates()
startTranslation()
followPoeNames()
installRequestCounter()
installPoeBundle()
installCountries()
installGeoTree()

globalThis.SERVER_URL = `${defaultServerAddress()}/api`
globalThis.COUNTRY_CODE = deployment.countryCode
try {
  if (nativePlatform() === 'android') document.documentElement.classList.add('android-native')
} catch {
  // The page keeps the margins that the platform reports.
}

const app = createApp(App)
  .use(IonicVue, { animated: false, mode: 'md', focusManagerPriority: ['heading'] })
  .use(router)

const LOAD_AHEAD_MS = 2000
/** When a start has done all that an officer may wait for. */
const COUNT_AHEAD_MS = 60_000

/** Whatever the first screen does, the frame comes up; home is part of the first download. */
async function whenRouterReady(): Promise<void> {
  try {
    await router.isReady()
  } catch (error) {
    console.error('[start] the first screen could not be opened:', messageOf(error))
    await router.replace('/home')
  }
  app.mount('#app')
  void confirmBundleStarted()

  import('./sync/engine')
    .then(({ startSyncEngine }) => startSyncEngine())
    .catch((error: unknown) => console.debug('[sync-engine] start failed:', messageOf(error)))

  // Not on the way to the first screen, but there before anyone needs them, online or not.
  Promise.all([import('./intelligence/diseases'), import('./screens/diseases/DiseaseInteligence.vue')])
    .then(([{ logKnowledgeLoaded }]) => logKnowledgeLoaded())
    .catch((error: unknown) => console.warn('[Diseases] load failed:', messageOf(error)))
  import('./screens/admin/places/PointsOfEntry.vue').catch((error: unknown) =>
    console.debug('[POEs] not loaded ahead:', messageOf(error)),
  )

  // Whoever waits is in sight at the first tap.
  setTimeout(() => {
    import('./screens/referrals/queue/NotificationsCenter.vue').catch((error: unknown) =>
      console.debug('[NQ] not loaded ahead:', messageOf(error)),
    )
  }, LOAD_AHEAD_MS)

  setTimeout(() => {
    countActivityAhead().catch((error: unknown) =>
      console.debug('[activity] not counted ahead:', messageOf(error)),
    )
  }, COUNT_AHEAD_MS)

  router.afterEach(() => {
    try {
      globalThis.__SYNC_NOW__?.('router-after-each')
    } catch {
      // The next heartbeat picks the work up.
    }
  })

  import('./services/alertNotifier')
    .then(({ install }) => install())
    .catch((error: unknown) => console.debug('[alert-notifier] install failed:', messageOf(error)))

  onPageEvent('app:deep-link', ({ route }) => {
    if (typeof route !== 'string' || !route.startsWith('/')) return
    router.push(route).catch((error: unknown) => console.debug('[deep-link] push failed:', messageOf(error)))
  })

  try {
    initPwa()
  } catch (error) {
    console.debug('[pwa] init failed:', messageOf(error))
  }
}

void whenRouterReady()
