import { createWebHistory } from 'vue-router'

/**
 * The kit knows the screens that were opened since the page was loaded. Where the browser goes back further, it shows
 * one of those: so it is told that such a screen is opened anew.
 */
export function historyForKit() {
  const history = createWebHistory('/')
  const { listen } = history
  const position = () => Number(history.state.position)
  const first = position()
  history.listen = (tell) => {
    // The kit is the first to listen; the router itself and all others hear what happens.
    history.listen = listen
    return listen((to, from, info) =>
      tell(to, from, position() > first ? info : ({ ...info, type: 'push', delta: undefined } as never)),
    )
  }
  return history
}
