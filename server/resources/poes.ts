/*
 * Serves the bundle of points of entry with a hash of its content as ETag, so a device that
 * already holds this version gets an empty 304.
 */
import { createHash } from 'node:crypto'
import { accepted } from '../answers'
import { poeBundle } from '../domain/geography'
import type { Resource } from '../resource'

export const poes: Resource = (api, { database }) => {
  api.get('/poes/bundle', (c) => {
    const bundle = poeBundle(database)
    const version = createHash('sha256').update(JSON.stringify(bundle)).digest('hex').slice(0, 16)
    const etag = `"${version}"`
    c.header('ETag', etag)
    c.header('Cache-Control', 'no-cache')
    const known = c.req.header('If-None-Match')?.split(',') ?? []
    // The header may list several tags, and a weak mark W/ is cut off before comparing, so W/"abc"
    // matches "abc".
    if (known.some((tag) => tag.trim().replace(/^W\//, '') === etag)) return c.body(null, 304)
    const counts = { poes: bundle.poes.length, administrative_groups: bundle.administrative_groups.length }
    return accepted(c, bundle, 'OK', { meta: { version, counts } })
  })
}
