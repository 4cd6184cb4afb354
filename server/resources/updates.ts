import { statfsSync } from 'node:fs'
import type { Resource } from '../resource'

/** What an update server tells of itself. There are no bundles here: `npm run native` makes the application. */
export const updates: Resource = (api) => {
  api.get('/v1/healthz', (c) => {
    const { blocks, bfree } = statfsSync('.')
    return c.json({
      status: 'ok',
      checks: {
        db: { ok: true, active_apps: 0 },
        bundles: { active: 0, last_activation: null },
        disk: { pct_used: Math.round((1 - bfree / blocks) * 100) },
      },
    })
  })
  api.get('/v1/admin/apps', (c) => c.json({ reason: 'missing_bearer' }, 401))
}
