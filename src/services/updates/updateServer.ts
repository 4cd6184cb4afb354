import { deployment } from '@/core/deployment'

/** The update server's name for the officer; empty where the deployment has none. */
export function updateServerHost(): string {
  try {
    return new URL(deployment.updateServer).host
  } catch {
    return ''
  }
}
