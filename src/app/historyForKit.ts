import { createWebHistory } from 'vue-router'

/**
 * The kit counts its screens on its own, and takes one for another after a reload or several steps at once. So it is
 * told that every screen is opened anew.
 */
export function historyForKit() {
  const history = createWebHistory('/')
  const { listen } = history
  history.listen = (tell) => {
    // The kit is the first to listen; the router itself and all others hear what happens.
    history.listen = listen
    return listen((to, from, info) => tell(to, from, { ...info, type: 'push', delta: undefined } as never))
  }
  return history
}
