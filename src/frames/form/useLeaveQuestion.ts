import { alertController } from '@ionic/vue'
import { useRouter } from 'vue-router'
import { readSignedInUser } from '@/access/session'
import { t } from '@/i18n/displayLanguage'
import { confirmDialog, type Question } from '@/ui/dialogs'
import { useWhileShown } from '@/ui/useWhileShown'

/** For a sheet too: `mayClose` asks it when something changed. */
export const discardQuestion = (): Question => ({
  title: t('Discard changes?'),
  message: t('What you entered has not been saved.'),
  confirm: t('Discard'),
  cancel: t('Keep editing'),
  danger: true,
})

/**
 * Asks once before a screen with unsaved changes is left, whichever way: its own back button, the phone's or
 * the menu. Takes a form as `createForm` makes it, or anything that knows its changes. A page that is closed
 * needs no question: `keepTyped` brings back what was typed.
 */
export function useLeaveQuestion(
  { isChanged, discard }: { isChanged: () => boolean; discard?: () => void },
  question = discardQuestion,
): void {
  const router = useRouter()
  const { history } = router.options

  useWhileShown(() => {
    let isAsking = false
    let mayLeave = false
    let steps = 0

    const unlisten = history.listen((_to, _from, { delta }) => void (steps = delta))
    const unguard = router.beforeEach((to, from) => {
      const back = steps
      steps = 0
      if (mayLeave || to.path === from.path || !isChanged() || !readSignedInUser().id) return true
      // The way is taken back first and gone again after a yes: history stays in order while it asks.
      if (isAsking) void alertController.dismiss().catch(() => {})
      else void ask(() => (back ? router.go(back) : void go(to.fullPath)))
      return false
    })
    const go = (path: string) => (history.state.back ? router.push(path) : router.replace(path))

    async function ask(leave: () => void): Promise<void> {
      isAsking = true
      mayLeave = await confirmDialog(question())
      isAsking = false
      if (!mayLeave) return
      // The kit may keep the screen, and it must not show what was given up.
      discard?.()
      leave()
    }

    return () => {
      unlisten()
      unguard()
    }
  })
}
