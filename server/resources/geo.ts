import { createHash } from 'node:crypto'
import { accepted } from '../answers'
import type { Resource } from '../resource'
import places from './geo.data.json'

interface Place {
  id: number
  name: string
  district_id: number
}

const inDistricts = (kind: 'traditional_authorities' | 'villages'): Place[] =>
  places
    .flatMap((place, index) => place[kind].map((name) => ({ name, district_id: index + 1 })))
    .map((place, index) => ({ id: index + 1, ...place }))

const tree = {
  districts: places.map(({ district }, index) => ({ id: index + 1, name: district })),
  traditional_authorities: inDistricts('traditional_authorities'),
  villages: inDistricts('villages'),
}
const counts = Object.fromEntries(Object.entries(tree).map(([kind, list]) => [kind, list.length]))
const signature = createHash('sha256').update(JSON.stringify(tree)).digest('hex').slice(0, 16)

export const geo: Resource = (api) => {
  api.get('/geo/tree/version', (c) => accepted(c, { signature }))
  api.get('/geo/districts', (c) => accepted(c, tree.districts))
  api.get('/geo/tree', (c) => accepted(c, tree, 'OK', { meta: { signature, counts } }))
}
