import { createHash } from 'node:crypto'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import { accepted } from '../answers'
import type { Resource } from '../resource'

/** The dataset's provenance, which the application's own copy does not carry. */
const bundle = {
  ...BUILTIN_POE_BUNDLE,
  metadata: {
    countries: [...new Set(BUILTIN_POE_BUNDLE.poes.map(({ country }) => country))],
    dataset_name: 'Demonstration points of entry',
    schema_version: '1',
  },
}

export const poes: Resource = (api) => {
  const version = createHash('sha256').update(JSON.stringify(bundle)).digest('hex').slice(0, 16)
  const etag = `"${version}"`
  const counts = { poes: bundle.poes.length, administrative_groups: bundle.administrative_groups.length }

  api.get('/poes/bundle', (c) => {
    c.header('ETag', etag)
    c.header('Cache-Control', 'no-cache')
    const known = c.req.header('If-None-Match')?.split(',') ?? []
    if (known.some((tag) => tag.trim().replace(/^W\//, '') === etag)) return c.body(null, 304)
    return accepted(c, bundle, 'OK', { meta: { version, counts } })
  })
}
