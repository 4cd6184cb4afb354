// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest'
import { userApiFailure, userApiRequest } from './userApi'

const fetchMock = vi.fn<typeof fetch>()
vi.stubGlobal('fetch', fetchMock)
vi.stubGlobal('SERVER_URL', 'https://health.test/api')
const signIn = (user: object) => sessionStorage.setItem('AUTH_DATA', JSON.stringify(user))
afterEach(() => {
  fetchMock.mockReset()
  sessionStorage.clear()
})

it('asks and writes in the name of whoever is signed in at that moment', async () => {
  fetchMock.mockImplementation(async () => Response.json({ success: true, data: { id: 3 } }))
  signIn({ id: 7 })
  await userApiRequest('/aggregated-templates?country_code=QL')
  signIn({ id: 8 })
  const answer = await userApiRequest('/poe-contacts/3', { method: 'PATCH', body: { is_active: false } })

  const sent = fetchMock.mock.calls.map(([address, options]) => [options?.method, address, options?.body])
  expect(sent).toEqual([
    ['GET', 'https://health.test/api/aggregated-templates?country_code=QL&user_id=7', undefined],
    ['PATCH', 'https://health.test/api/poe-contacts/3?user_id=8', '{"user_id":8,"is_active":false}'],
  ])
  expect(userApiFailure(answer, 'Save failed')).toBeNull()
})

it('sends nothing when nobody is signed in', async () => {
  expect(userApiFailure(await userApiRequest('/poe-contacts'), 'Failed to load contacts')).toBe(
    'Failed to load contacts',
  )
  expect(fetchMock).not.toHaveBeenCalled()
})

it.each([
  [
    'a refusal in the server’s words',
    () => Response.json({ success: false, message: 'No such POE' }),
    'No such POE',
  ],
  [
    'an error status in spite of its body',
    () => Response.json({ success: true }, { status: 500 }),
    'Save failed',
  ],
  ['the log-in page of a Wi-Fi', () => new Response('<html>'), 'Save failed'],
  ['no network', () => Promise.reject(new TypeError('Failed to fetch')), 'Save failed'],
])('takes %s for no success', async (_case, answer, message) => {
  signIn({ id: 7 })
  fetchMock.mockImplementation(async () => answer())
  expect(userApiFailure(await userApiRequest('/poe-contacts'), 'Save failed')).toBe(message)
})
