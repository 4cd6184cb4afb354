import { serve } from '@hono/node-server'
import { Hono } from 'hono'
import { bodyLimit } from 'hono/body-limit'
import { cors } from 'hono/cors'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'
import { prepareDemoAccounts } from './accounts'
import { refused } from './answers'
import { prepareDemoCase } from './demoCase'
import { demoPasses, prepareDemoPasses } from './demoPasses'
import { prepareGeography } from './domain/geography'
import { prepareTemplates } from './domain/reportTemplates'
import { plainAnswers } from './plain/plainAnswers'
import type { Resource, ResetMail, ServerParts } from './resource'
import { activity } from './resources/activity'
import { aggregated } from './resources/aggregated'
import { aggregatedTemplates } from './resources/aggregatedTemplates'
import { alertAdditions } from './resources/alertAdditions'
import { alerts } from './resources/alerts'
import { alertWrites } from './resources/alertWrites'
import { auth } from './resources/auth'
import { geo } from './resources/geo'
import { home } from './resources/home'
import { notificationPreferences } from './resources/notificationPreferences'
import { poeContacts } from './resources/poeContacts'
import { poes } from './resources/poes'
import { primaryRecords } from './resources/primaryRecords'
import { primaryScreenings } from './resources/primaryScreenings'
import { referralQueue } from './resources/referralQueue'
import { screeningRecords } from './resources/screeningRecords'
import { secondaryScreenings } from './resources/secondaryScreenings'
import { selfScreenings } from './resources/selfScreenings'
import { tracedContacts } from './resources/tracedContacts'
import { addSite } from './site'
import { updates } from './resources/updates'
import { users } from './resources/users'
import { openDatabase } from './store/database'
import { claimDirectory } from './store/exclusive'
import { createTestControls, type TestControls } from './testControls'

const RESOURCES: readonly Resource[] = [
  auth,
  poes,
  geo,
  home,
  activity,
  primaryScreenings,
  primaryRecords,
  referralQueue,
  secondaryScreenings,
  screeningRecords,
  alerts,
  alertWrites,
  alertAdditions,
  tracedContacts,
  selfScreenings,
  demoPasses,
  aggregated,
  aggregatedTemplates,
  poeContacts,
  notificationPreferences,
  updates,
  users,
]

const LARGEST_BODY = 5_000_000
const BUILT_APPLICATION = fileURLToPath(new URL('../dist', import.meta.url))

interface AppOptions extends ServerParts {
  /** The built application. */
  siteDir?: string
  controls?: TestControls | null
  isPlain?: boolean
}

function createApp({ siteDir = BUILT_APPLICATION, controls, isPlain, ...parts }: AppOptions): Hono {
  const api = new Hono()
  api.use(
    cors({
      origin: '*',
      allowMethods: ['GET', 'POST', 'PATCH', 'DELETE'],
      allowHeaders: ['Content-Type', 'Accept', 'X-Requested-With', 'If-None-Match', 'X-User-Id'],
      exposeHeaders: ['ETag', 'Date'],
      maxAge: 600,
    }),
  )
  // The clock by which records are dated: clients ask by it for what has changed since.
  if (!isPlain)
    api.use(async (c, next) => {
      await next()
      c.header('Date', new Date().toUTCString())
    })
  api.use(bodyLimit({ maxSize: LARGEST_BODY, onError: (c) => refused(c, 413, 'The request is too large.') }))
  if (controls) api.use(controls.middleware)
  if (isPlain) api.use(plainAnswers(parts.database))
  for (const addTo of RESOURCES) addTo(api, parts)
  api.all('*', (c) => refused(c, 404, 'There is nothing at this address.'))
  api.onError((error, c) => {
    console.error(`${c.req.method} ${c.req.path} failed:`, error)
    return refused(c, 500, 'The server could not carry out the request.')
  })

  const app = new Hono()
  if (controls) app.route('/__test', controls.routes)
  app.route('/api', api)
  addSite(app, siteDir)
  return app
}

export interface ServerOptions {
  /** 0 takes any free port. */
  port?: number
  host?: string
  dataDir: string
  siteDir?: string
  demoPassword?: string
  /** Puts one finished case with its alert into an empty server, and travellers' health passes into any. */
  demoCase?: boolean
  testControls?: boolean
  /** Gives no more than it must, for tests. */
  isPlain?: boolean
  /** Delivers a password-reset code. */
  sendMail?: (mail: ResetMail) => void
}

const listen = (fetch: Hono['fetch'], hostname: string, port: number) =>
  new Promise<Server>((settle, reject) => {
    const server = serve({ fetch, hostname, port }, () => settle(server)) as Server
    server.once('error', reject)
  })

export async function startServer(options: ServerOptions) {
  const release = await claimDirectory(options.dataDir)
  const database = openDatabase(options.dataDir)
  const closeRecords = () => {
    database.close()
    release()
  }
  await prepareDemoAccounts(database, options.demoPassword ?? 'screening')
  prepareGeography(database)
  prepareTemplates(database)
  if (options.demoCase) {
    prepareDemoCase(database)
    prepareDemoPasses(database)
  }
  const controls = options.testControls ? createTestControls() : null
  const app = createApp({
    database,
    siteDir: options.siteDir,
    controls,
    isPlain: options.isPlain,
    sendMail(mail) {
      controls?.noteMail(mail)
      options.sendMail?.(mail)
    },
  })

  const host = options.host ?? '127.0.0.1'
  const server = await listen(app.fetch, host, options.port ?? 0).catch((error) => {
    closeRecords()
    throw error
  })
  // A browser quietly sends a request again when a connection that it used before breaks.
  if (controls) server.maxRequestsPerSocket = 1
  const { port } = server.address() as AddressInfo

  return {
    port,
    /** Without a trailing "/"; the resources stand below "/api". */
    address: `http://${host.includes(':') ? `[${host}]` : host}:${port}`,
    database,
    /** Only with `testControls`. */
    controls,
    /** Answers a request that has not come by a network. */
    answer: (request: Request) => app.fetch(request),
    async close(): Promise<void> {
      server.closeAllConnections()
      await new Promise((settle) => server.close(settle))
      closeRecords()
    },
  }
}

export type RunningServer = Awaited<ReturnType<typeof startServer>>
