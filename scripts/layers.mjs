/* Who may import whom: a layer only from the layers below it, a screen area from no other, nothing by climbing out. */
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { root } from './tools.mjs'

const LAYERS = [
  'core',
  'db',
  'plugins',
  'access',
  'records',
  'services',
  'intelligence',
  'i18n',
  'sync',
  'ui',
  'frames',
  'screens',
  'app',
]
const IMPORT = /(?:\bfrom\s*|\bimport\s*\(?\s*)(['"])([^'"]+)\1/g

/** Layer and, among the screens, the area of a path below `src/`. */
const placeOf = (path) => {
  const [layer, area] = path.split('/')
  return { layer, area: layer === 'screens' ? area : '' }
}

function faultOf(file, name) {
  const isTest = file.endsWith('.test.ts')
  if (name.startsWith('@server/')) return isTest ? null : 'the application does not import the server'
  const isRelative = name.startsWith('.')
  if (!isRelative && !name.startsWith('@/')) return null
  const target = isRelative ? join(dirname(file), name).split(sep).join('/') : name.slice(2)
  const from = placeOf(file)
  const to = placeOf(target)
  if (from.layer === to.layer && from.area === to.area) return null
  if (isRelative) return 'a relative import stays in its layer; write "@/…"'
  if (isTest && to.layer === 'testing') return null
  if (from.layer === to.layer) return 'a screen area does not import another; share it in a layer below'
  if (LAYERS.indexOf(to.layer) > LAYERS.indexOf(from.layer) || !LAYERS.includes(to.layer))
    return 'a layer imports only from the layers below it'
  return null
}

const source = join(root, 'src')
const faults = []
for (const path of readdirSync(source, { recursive: true })) {
  if (!/\.(ts|vue)$/.test(path)) continue
  const file = path.split(sep).join('/')
  // Start-up knows everybody, and so does what only tests use.
  if (file === 'main.ts' || !file.includes('/') || file.startsWith('testing/')) continue
  for (const [, , name] of readFileSync(join(source, path), 'utf8').matchAll(IMPORT)) {
    const fault = faultOf(file, name)
    if (fault) faults.push(`${relative(root, join(source, path))}: "${name}": ${fault}`)
  }
}
if (faults.length) {
  console.error(faults.join('\n'))
  process.exit(1)
}
