import { serveStatic } from '@hono/node-server/serve-static'
import type { Hono } from 'hono'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** Files below it carry a hash of their content in their name. */
const HASHED = '/assets/'
const HAS_EXTENSION = /\.[a-z0-9]+$/i
/** An archive without entries: the smallest file that a package installer recognises and refuses. */
const EMPTY_ARCHIVE = Buffer.from([0x50, 0x4b, 0x05, 0x06, ...Array<number>(18).fill(0)])

/** The built application: its files, and its page shell for every address that a route may have. */
export function addSite(app: Hono, directory: string): void {
  if (!existsSync(join(directory, 'index.html'))) {
    app.get('*', (c) => c.text('The application has not been built yet. Run: npm run build', 503))
    return
  }

  const policyFile = join(directory, 'content-security-policy.txt')
  const policy = existsSync(policyFile) ? readFileSync(policyFile, 'utf8').trim() : null
  app.use(async (c, next) => {
    await next()
    if (policy && c.res.headers.get('Content-Type')?.startsWith('text/html'))
      c.header('Content-Security-Policy', policy)
  })

  app.use(
    serveStatic({
      root: directory,
      onFound: (_path, c) => {
        const lasting = c.req.path.startsWith(HASHED)
        c.header('Cache-Control', lasting ? 'public, max-age=31536000, immutable' : 'no-cache')
        if (c.req.path.endsWith('.apk')) c.header('Content-Type', 'application/vnd.android.package-archive')
      },
    }),
  )

  // Stands in for the signed Android package, which is built elsewhere.
  app.get('/apks/latest.apk', (c) =>
    c.body(EMPTY_ARCHIVE, 200, {
      'Content-Type': 'application/vnd.android.package-archive',
      'Content-Disposition': 'attachment; filename="latest.apk"',
    }),
  )

  const shell = serveStatic({
    root: directory,
    path: 'index.html',
    onFound: (_path, c) => c.header('Cache-Control', 'no-cache'),
  })
  app.use(async (c, next) => {
    // A script of an older build must be missing, not a page.
    const isFile = HAS_EXTENSION.test(c.req.path) && !c.req.header('Accept')?.includes('text/html')
    return isFile || c.req.path.startsWith(HASHED) ? c.notFound() : shell(c, next)
  })
}
