import type { Page } from '@playwright/test'

export const SUPERVISOR = 3
export const NATIONAL_ADMIN = 1
/** The case that the server starts with. */
const CASE = 1

// By its number: the test client's search for "localhost" now and then takes 5 s.
const serverOf = (page: Page) => `http://127.0.0.1:${new URL(page.url()).port}`

/** Asks the server itself, as the officer with this number. */
export async function ask(page: Page, method: string, path: string, user = SUPERVISOR, data?: object) {
  const body = data && { user_id: user, actor_user_id: user, ...data }
  const answer = await page.request.fetch(`${serverOf(page)}/api${path}?user_id=${user}`, {
    method,
    data: body,
  })
  return (await answer.json()).data
}

export const disturb = (page: Page, disturbance: object) =>
  page.request.post(`${serverOf(page)}/__test/disturb`, { data: disturbance })

/** An alert of one test alone; `isHeldOpen` by a follow-up. */
export async function raiseAlert(page: Page, { isHeldOpen = false } = {}) {
  await page.goto('/')
  const code = `VHF_${crypto.randomUUID().slice(0, 8).toUpperCase()}`
  const { id }: { id: number } = await ask(page, 'POST', '/alerts', SUPERVISOR, {
    client_uuid: crypto.randomUUID(),
    created_by_user_id: 6,
    secondary_screening_id: CASE,
    alert_code: code,
    alert_title: 'Suspected fever',
    risk_level: 'HIGH',
    routed_to_level: 'DISTRICT',
  })
  if (isHeldOpen)
    await ask(page, 'POST', `/alerts/${id}/followups`, SUPERVISOR, {
      client_uuid: crypto.randomUUID(),
      created_by_user_id: SUPERVISOR,
      action_code: 'CUSTOM',
      action_label: 'Trace the seat neighbours',
      blocks_closure: true,
    })
  return { id, code }
}
