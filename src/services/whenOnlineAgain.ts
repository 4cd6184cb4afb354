/** Runs a refresh as soon as the present turn has ended, and at each return of the network. */
export function whenOnlineAgain(refresh: () => Promise<void>): void {
  const soon = () => setTimeout(() => void refresh(), 0)
  soon()
  window.addEventListener('online', soon)
}
