import type { Hono } from 'hono'
import type { Database } from './store/database'

export interface ResetMail {
  to: string
  username: string
  code: string
}

export interface ServerParts {
  database: Database
  sendMail: (mail: ResetMail) => void
}

/** Adds the requests of one subject under "/api". */
export type Resource = (api: Hono, parts: ServerParts) => void
