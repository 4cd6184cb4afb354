import { watch } from 'vue'
import { isTurnedAway } from '@/core/http'
import { onPageEvent } from '@/core/pageEvents'
import { t } from '@/i18n/displayLanguage'
import { presentToast } from '@/ui/toast'
import { signedInUser } from './signedInUser'

/** Tells an officer that his account was switched off, for as long as that is so. */
export function followAccount(): void {
  let shown: Promise<() => void> | null = null
  function tell() {
    const isOff = isTurnedAway(signedInUser.value?.id)
    if (isOff === Boolean(shown)) return
    void shown?.then((takeAway) => takeAway())
    shown = isOff
      ? presentToast(
          t(
            'Your account was switched off. What you entered stays on this device and is sent when the account is on again. Ask your administrator.',
          ),
          { color: 'warning', duration: 0, buttons: [{ text: t('OK') }] },
        )
      : null
  }
  onPageEvent('account-switched', tell)
  watch(signedInUser, tell)
}
