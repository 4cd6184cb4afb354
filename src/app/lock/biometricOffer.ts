import { t } from '@/i18n/displayLanguage'
import { biometricAvailable, isBiometricEnabled, setBiometricEnabled } from '@/plugins/biometric'
import { confirmDialog } from '@/ui/dialogs'

/** After a new PIN: a finger or a face may stand in for it, where the phone can tell them. */
export async function offerBiometric(): Promise<void> {
  if (isBiometricEnabled() || !(await biometricAvailable()).available) return
  const isWanted = await confirmDialog({
    title: t('Unlock without typing?'),
    message: t(
      'You can also unlock with the fingerprint or face that this phone knows. The PIN keeps working.',
    ),
    confirm: t('Use biometric'),
    cancel: t('PIN only'),
  })
  if (isWanted) setBiometricEnabled(true)
}
