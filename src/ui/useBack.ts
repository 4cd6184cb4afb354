import { useRouter } from 'vue-router'

/** Leads to the screen before this one, also to one from before a reload, or where there is none, to a given one. */
export function useBack(): (otherwise: string) => void {
  const router = useRouter()
  const { history } = router.options
  return (otherwise) => (history.state.back ? router.back() : void router.replace(otherwise))
}
