import { expect, it } from 'vitest'
import type { ApiResponse, RequestResult } from '@/core/http'
import type { StoredAnswer } from './reportedRequest'
import { isLasting, uploadOutcome } from './uploadOutcome'

const answer = (status: number, body: ApiResponse<StoredAnswer> | null): RequestResult<StoredAnswer> => ({
  status,
  ok: status >= 200 && status < 300,
  body,
  failure: null,
  header: () => null,
})

it.each([
  ['a number', answer(200, { success: true, data: { id: 7 } }), 'stored', false],
  [
    'a number and the right record',
    answer(201, { success: true, data: { id: 7, client_uuid: 'a' } }),
    'stored',
    false,
  ],
  ['another record', answer(200, { success: true, data: { id: 7, client_uuid: 'b' } }), 'unheard', false],
  ['no number', answer(200, { success: true, data: { client_uuid: 'a' } }), 'unheard', false],
  ['a log-in page', answer(403, null), 'unheard', false],
  ["an object that is not the server's", answer(200, { captive: true }), 'unheard', false],
  ['a refusal', answer(422, { success: false }), 'refused', true],
  ['a refusal with a good status', answer(200, { success: false }), 'refused', true],
  ['a busy server', answer(429, { success: false }), 'refused', false],
  ['a broken server', answer(500, { success: false }), 'refused', false],
])('an answer with %s', (_name, result, kind, lasts) => {
  const outcome = uploadOutcome(result, { client_uuid: 'a' })
  expect(outcome.kind).toBe(kind)
  expect(isLasting(outcome)).toBe(lasts)
})
