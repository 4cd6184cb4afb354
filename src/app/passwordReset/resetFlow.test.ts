// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp, defineComponent, type App } from 'vue'
import { digitsOfCode, passwordRules, resetErrorDetail, useResetFlow } from './resetFlow'

let app: App
const server = vi.fn<(address: string, request: RequestInit) => Promise<Response>>()
const answer = (body: object, status = 200) => server.mockResolvedValueOnce(Response.json(body, { status }))

function openFlow(login = ' ana ') {
  let flow!: ReturnType<typeof useResetFlow>
  const setup = () => void (flow = useResetFlow(() => 'https://health.example/api/'))
  app = createApp(defineComponent({ setup, render: () => null }))
  app.mount(document.createElement('div'))
  flow.open(login)
  return flow
}

beforeEach(() => {
  server.mockReset()
  vi.stubGlobal('fetch', server)
})
afterEach(() => {
  app.unmount()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

it('leads from a forgotten password to a new one', async () => {
  const { flow, requestResetCode, submitNewPassword, verifyResetCode } = openFlow()
  answer({ success: true }, 500)
  await requestResetCode()
  expect([flow.stage, flow.cooldown]).toEqual(['verify', 60])
  flow.code = '123456'
  answer({ success: true })
  await verifyResetCode()
  Object.assign(flow, { password: 'Correct horse', confirmation: 'Correct horse' })
  answer({ success: true })
  await submitNewPassword()
  expect(flow.stage).toBe('done')
  expect(server.mock.calls.map(([address, { body }]) => [address, JSON.parse(String(body))])).toEqual([
    ['https://health.example/api/auth/password/forgot', { login: 'ana' }],
    ['https://health.example/api/auth/password/verify-code', { login: 'ana', code: '123456' }],
    [
      'https://health.example/api/auth/password/reset',
      { login: 'ana', code: '123456', password: 'Correct horse', password_confirmation: 'Correct horse' },
    ],
  ])
})

it.each([
  ['Your code has EXPIRED.', 'verify'],
  ['The password was used before.', 'reset'],
])('after the refusal "%s" goes on at "%s"', async (message, stage) => {
  const { flow, submitNewPassword } = openFlow()
  Object.assign(flow, { stage: 'reset', password: 'Correct horse', confirmation: 'Correct horse' })
  answer({ success: false, message }, 422)
  await submitNewPassword()
  expect([flow.stage, flow.error]).toEqual([stage, message])
})

it('takes no page of a Wi-Fi portal for a success, and says so when there is no network', async () => {
  const { flow, requestResetCode } = openFlow()
  server.mockResolvedValueOnce(new Response('<html>Log in</html>'))
  await requestResetCode()
  expect([flow.stage, flow.error]).toEqual(['request', 'Could not send a reset code. Try again.'])

  const online = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  await requestResetCode()
  expect([flow.error, flow.offline]).toEqual(['You must be online to request a reset code.', true])
  online.mockReturnValue(true)
  answer({ success: true })
  await requestResetCode()
  expect(flow.offline).toBe(false)
})

it.each([
  [30.7, 30],
  [0, 0],
  [null, 60],
])('waits %j s before another code', async (cooldown_secs, wait) => {
  vi.useFakeTimers()
  const { flow, requestResetCode } = openFlow()
  answer({ success: true, cooldown_secs })
  await requestResetCode()
  expect(flow.cooldown).toBe(wait)
  vi.advanceTimersByTime(61_000)
  expect(flow.cooldown).toBe(0)
})

it('reads codes, rules and refusals as typed and told', () => {
  expect(digitsOfCode('12-34 567')).toBe('123456')
  const met = (password: string) => passwordRules(password, password).map((rule) => rule.met)
  expect(met('Abcdefghij12')).toEqual([true, true, true])
  expect(met('abcdefghij12')).toEqual([true, false, true])
  expect(met('abcdefghijé1')).toEqual([true, true, true])
  expect(resetErrorDetail({ validation_errors: { a: ['One.'], b: ['Two.'] }, reason: 'x' })).toBe('One. Two.')
  expect(resetErrorDetail({ reason: '', hint: 'Ask.' })).toBe('Ask.')
})
