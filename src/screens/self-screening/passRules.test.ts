import { expect, test } from 'vitest'
import type { Enrichment } from './passRules'
import { canManagePass, passVerdict } from './passRules'
import { parsePassToken } from './passToken'

const CODE = '0123456789abcdef'

test.each([
  ['a link with a query', `https://x.example/self-screen/verify/AB-1.${CODE}?lang=fr`, `AB-1.${CODE}`],
  ['a pass link without a host', `/self-screen/pass/AB_1.${CODE}/print`, `AB_1.${CODE}`],
  ['a bare token between blanks', `  AB-1.${CODE.toUpperCase()}\n`, `AB-1.${CODE.toUpperCase()}`],
  ['a code that is one digit short', `AB-1.${CODE.slice(1)}`, null],
  ['two dots outside a link', `AB.1.${CODE}`, null],
  ['two dots in a link', `https://x.example/p/AB.1.${CODE}`, `AB.1.${CODE}`],
  ['another link whose end has a dot', 'https://x.example/p/AB-12.x#top', 'AB-12.x'],
  ['another link', 'https://x.example/menu/today', null],
  ['a boarding pass', 'M1MERROW/ADA          E7K2M0 QLAZVAZV 0418 352Y014C', null],
  ['a way up the server’s paths', 'https://x.example/self-screen/verify/..', null],
  ['nothing', undefined, null],
])('%s', (_about, text, token) => {
  expect(parsePassToken(text)).toBe(token)
})

test('only an issued pass is in order', () => {
  const kinds = ['issued', 'USED', 'EXPIRED', 'REVOKED', 'suspended', null].map((status) => {
    const { kind, label } = passVerdict(status)
    return [kind, label]
  })
  expect(kinds).toEqual([
    ['ok', 'Valid pass'],
    ['warn', 'Already used'],
    ['bad', 'Expired'],
    ['bad', 'Revoked'],
    ['warn', 'SUSPENDED'],
    ['warn', 'Unknown'],
  ])
})

test.each<[string, string | null, Enrichment, boolean]>([
  ['NATIONAL_ADMIN', null, 'err', true],
  ['NATIONAL_ADMIN', null, 'outscope', false],
  ['DISTRICT_SUPERVISOR', null, 'loading', true],
  ['POE_PRIMARY', 'ql-1', 'err', true],
  ['POE_PRIMARY', 'QL-2', 'err', false],
  ['POE_PRIMARY', 'QL-2', 'inscope', true],
  ['POE_PRIMARY', null, 'none', false],
])('%s at %s, declaration %s', (role_key, poe_code, enrichment, expected) => {
  const user = { id: 5, role_key, poe_code }
  expect(canManagePass(user, { intended_poe_code: 'QL-1' }, enrichment)).toBe(expected)
  expect(canManagePass({ ...user, id: undefined }, { intended_poe_code: 'QL-1' }, enrichment)).toBe(false)
})
