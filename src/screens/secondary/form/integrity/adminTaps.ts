import { readSignedInUser } from '@/access/session'
import type { CaseFormState } from '../caseFormState'

const TAPS = 5
const PAUSE_MS = 2000

/** Five quick taps on the upload state open and close the administrators' panel. */
export function createAdminTaps(state: CaseFormState) {
  let taps = 0
  let pause: ReturnType<typeof setTimeout> | undefined

  return function countAdminTap(): void {
    if (!['NATIONAL_ADMIN', 'POE_ADMIN'].includes(String(readSignedInUser().role_key))) return
    clearTimeout(pause)
    pause = setTimeout(() => (taps = 0), PAUSE_MS)
    taps += 1
    if (taps < TAPS) return
    taps = 0
    state.adminPanelOpen = !state.adminPanelOpen
    console.log(`Admin debug panel ${state.adminPanelOpen ? 'OPENED' : 'CLOSED'}`)
  }
}
