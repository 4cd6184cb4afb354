/*
 * Calls a named function of the notifier module, loaded on demand, and logs failures of loading or
 * calling instead of passing them on.
 */
import { messageOf } from '@/core/errors'

type Notifier = typeof import('./alertNotifier')
type Notice = {
  /**
   * Maps each export to its own name or to never; the index behind it drops the never entries,
   * leaving functions that return Promise<boolean>.
   */
  [Name in keyof Notifier]: Notifier[Name] extends (...args: never[]) => Promise<boolean> ? Name : never
}[keyof Notifier]

/** Raises a local notice. Whatever comes of it, its caller goes on. */
export async function callNotifier<Name extends Notice>(
  name: Name,
  ...args: Parameters<Notifier[Name]>
): Promise<void> {
  let notifier: Notifier
  try {
    notifier = await import('./alertNotifier')
  } catch (error) {
    console.debug('[notifier] import failed:', messageOf(error))
    return
  }
  try {
    await (notifier[name] as (...args: unknown[]) => Promise<boolean>)(...args)
  } catch (error) {
    console.debug('[notifier]', name, 'threw:', messageOf(error))
  }
}
