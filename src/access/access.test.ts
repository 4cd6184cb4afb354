import { describe, expect, it } from 'vitest'
import { canAccess, canActOnRoutedAlert } from './permissions'
import { isAdminLevel } from './roles'
import { isInUserScope, listedFor, roleScope, seenBy } from './scope'

const as = (role_key: string) => ({ role_key })

describe('what a role may do', () => {
  it.each([
    ['admin.poes', 'NATIONAL_ADMIN', true],
    ['admin.poes', 'PHEOC_OFFICER', false],
    ['no.such.permission', 'NATIONAL_ADMIN', true],
    ['no.such.permission', 'POE_ADMIN', false],
    ['constructor', 'POE_ADMIN', false],
    ['dashboard', 'SCREENER', true],
    ['dashboard', 'VISITOR', false],
    ['dashboard', 'toString', false],
    ['alerts.reopen', 'PHEOC_OFFICER', true],
    ['alerts.reopen', 'DISTRICT_SUPERVISOR', false],
  ])('%s for %s: %s', (permission, role, allowed) => {
    expect(canAccess(permission, as(role))).toBe(allowed)
  })

  it.each([
    ['alerts.close', 'DISTRICT_SUPERVISOR', 'national', false],
    ['alerts.close', 'DISTRICT_SUPERVISOR', 'PHEOC', true],
    ['alerts.close', 'DISTRICT_SUPERVISOR', 'CONTINENT', true],
    ['alerts.close', 'DISTRICT_SUPERVISOR', null, true],
    ['alerts.comment', 'POE_ADMIN', 'DISTRICT', false],
    ['alerts.comment', 'POE_ADMIN', 'POE', true],
    ['alerts.close', 'POE_ADMIN', 'POE', false],
  ])('%s by %s on an alert routed to %s: %s', (permission, role, routed_to_level, allowed) => {
    expect(canActOnRoutedAlert(permission, as(role), { routed_to_level })).toBe(allowed)
  })

  it('knows no administrator without a role', () => {
    expect([isAdminLevel(null), isAdminLevel(as('POE_ADMIN')), isAdminLevel(as('SCREENER'))]).toEqual([
      false,
      true,
      false,
    ])
  })
})

describe('what lies in a scope', () => {
  it('falls back from the centre to the province, for the scope but not for the badges', () => {
    const user = { role_key: 'PHEOC_OFFICER', pheoc_code: '', province_code: 'P1' }
    expect(roleScope(user)).toMatchObject({ level: 'PHEOC', code: 'P1' })
    expect(seenBy(user)({ province_code: 'P1', pheoc_code: '' })).toBe(true)
    expect(isInUserScope({ province_code: 'P1', pheoc_code: '' }, user)).toBe(false)
  })

  it.each([
    ['NATIONAL_ADMIN', {}, { country_code: 'quelari' }, true],
    ['NATIONAL_ADMIN', { country_code: 'QL' }, { country_code: 'QT' }, false],
    ['DISTRICT_SUPERVISOR', { country_code: 'QL', district_code: 'D1' }, { country_code: 'QL' }, false],
    ['DISTRICT_SUPERVISOR', { country_code: 'QL' }, { country_code: 'QL', district_code: null }, false],
    [undefined, {}, { country_code: null }, false],
  ])('%s with %o sees a stored copy of %o: %s', (role_key, codes, record, isSeen) => {
    expect(seenBy({ role_key, ...codes })(record)).toBe(isSeen)
  })

  it('a row without codes is whose the server sent it to', () => {
    const answer = {
      ok: true,
      body: { data: [{ district_code: null }, { district_code: 'D1', poe_code: 'A' }] },
    }
    const user = { role_key: 'DISTRICT_SUPERVISOR', district_code: 'D1' }
    expect(listedFor(user, answer)!.items).toEqual([
      { district_code: 'D1' },
      { district_code: 'D1', poe_code: 'A' },
    ])
  })

  it.each([
    ['POE_PRIMARY', { poe_code: 'A' }, { poe_code: 'A', country_code: 'QL' }, true],
    ['POE_PRIMARY', { poe_code: 'A' }, { poe_code: 'B', country_code: 'QL' }, false],
    ['POE_PRIMARY', {}, { country_code: 'QL' }, false],
    ['NATIONAL_ADMIN', { country_code: 'QL' }, { country_code: 'QL' }, true],
    ['NATIONAL_ADMIN', { country_code: 'QL' }, { country_code: 'QL', deleted_at: '2026-01-01' }, false],
  ])('%s with %o sees %o: %s', (role, codes, record, inside) => {
    expect(isInUserScope(record, { role_key: role, ...codes })).toBe(inside)
  })
})
