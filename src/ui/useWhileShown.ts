import { onIonViewDidEnter, onIonViewWillLeave } from '@ionic/vue'
import {
  getCurrentInstance,
  onMounted,
  onUnmounted,
  ref,
  type ComponentInternalInstance,
  type Ref,
} from 'vue'

/** The screen around a component: the outermost one that the router outlet hands its registration to. */
function screenAround(component: ComponentInternalInstance | null): ComponentInternalInstance | null {
  let screen: ComponentInternalInstance | null = null
  for (let each = component; each; each = each.parent) {
    if (each.vnode.props && 'registerIonPage' in each.vnode.props) screen = each
  }
  return screen
}

/** A part may appear on a screen that lies beneath another one. */
const isBeneath = (screen: ComponentInternalInstance): boolean =>
  (screen.proxy?.$el as Element | undefined)?.matches?.('.ion-page-hidden') ?? false

/**
 * Starts timers and listeners each time the screen is entered and stops them when it is left: the kit keeps
 * left screens alive. Outside a screen they run while the component is mounted.
 */
export function useWhileShown(start: () => void | (() => void)): void {
  const screen = screenAround(getCurrentInstance())
  let alive = true
  let running = false
  let stop: void | (() => void)

  function enter(): void {
    if (!alive || running) return
    running = true
    stop = start()
  }
  function leave(): void {
    if (!running) return
    running = false
    stop?.()
  }

  if (screen) {
    onIonViewDidEnter(enter, screen)
    onIonViewWillLeave(leave, screen)
  }
  onMounted(() => {
    if (!screen || !isBeneath(screen)) enter()
  })
  onUnmounted(() => {
    leave()
    alive = false
  })
}

/** Whether the screen has been left, also where the kit keeps it alive. */
export function useIsLeft(): Ref<boolean> {
  const isLeft = ref(false)
  useWhileShown(() => {
    isLeft.value = false
    return () => void (isLeft.value = true)
  })
  return isLeft
}
