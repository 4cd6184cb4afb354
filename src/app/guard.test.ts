// @vitest-environment happy-dom
import { beforeEach, expect, it } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { routePermission } from '@/access/routePermissions'
import { onPageEvent } from '@/core/pageEvents'
import { routeGuard } from './guard'
import { ROUTES } from './routes'

const page = { template: '<i/>' }
const denied: string[] = []
onPageEvent('rbac-denied', ({ route, perm }) => denied.push(`${route}: ${perm}`))

async function open(address: string, stored: unknown) {
  sessionStorage.setItem('AUTH_DATA', typeof stored === 'string' ? stored : JSON.stringify(stored))
  const routes = ROUTES.map((route) => ('component' in route ? { ...route, component: page } : route))
  const router = createRouter({ history: createMemoryHistory(), routes: routes as never })
  router.beforeEach(routeGuard)
  await router.push(address)
  return router.currentRoute.value.fullPath
}

beforeEach(() => void denied.splice(0))

it.each([
  ['/', 'NATIONAL_ADMIN', '/home', []],
  ['/no/such/page', 'NATIONAL_ADMIN', '/home', []],
  ['/sync/failed', 'POE_PRIMARY', '/sync', []],
  ['/POEs', 'DISTRICT_SUPERVISOR', '/home', ['POEs: admin.poes']],
  ['/my-cases', 'SCREENER', '/home', []],
  ['/contact-tracing', 'SCREENER', '/home', []],
  ['/primary-screening/report', 'SCREENER', '/primary-screening/report', []],
  ['/secondary-screening/records', 'POE_SECONDARY', '/secondary-screening/records', []],
  ['/secondary-screening/3f-uuid', 'POE_SECONDARY', '/secondary-screening/3f-uuid', []],
  ['/alerts/12/war-room', 'POE_SECONDARY', '/alerts/12/war-room', []],
  ['/alerts/12a/war-room', 'POE_SECONDARY', '/home', []],
  ['/alerts', 'VISITOR', '/home', ['ActiveAlerts: alerts.active', 'Home: dashboard']],
] as const)('%s opens for %s at %s', async (address, role_key, landing, events) => {
  expect(await open(address, { id: 1, role_key })).toBe(landing)
  expect(denied).toEqual(events)
})

it('opens everything beneath the sign-in card', async () => {
  expect(await open('/Users', {})).toBe('/Users')
  expect(await open('/Users', '{broken')).toBe('/Users')
})

it('asks for a permission at every screen but these', () => {
  const open = ROUTES.filter(({ name }) => name && !routePermission(name)).map(({ name }) => name)
  expect(open).toEqual(['PrimaryScreeningReport', 'SecondaryScreeningReport', 'ContactTracingCapture'])
})
