import { watch, type Ref } from 'vue'
import { tavrinError } from '@/ui/toast'
import { useIsLeft } from '@/ui/useWhileShown'

/**
 * For a form in a sheet, which may be closed while it is being saved. Called with its name as it is sent; what that
 * gives takes the refusal, if there is one, and says whether this form is still open.
 */
export function useLateAnswer(isOpen: Ref<boolean>) {
  const isLeft = useIsLeft()
  let turns = 0
  watch(isOpen, () => void (turns += 1), { flush: 'sync' })

  return (name: string) => {
    const sentAt = turns
    return (refusal?: string | null): boolean => {
      const isOver = turns !== sentAt
      // Whoever has left while it was being saved takes it for saved.
      if (refusal && (isOver || isLeft.value)) void tavrinError(`${name}: ${refusal}`)
      return !isOver
    }
  }
}
