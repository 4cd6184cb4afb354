import { expect, it } from 'vitest'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import { contactOf, emptyContactForm, escalationTargets, firstFault, formOf } from './contactForm'
import { canAddHere, groupedContacts, jurisdictionTree, noFilters } from './contactFilters'
import { countryPoeChoices, districtChoices } from './placement'
import type { ListedContact } from './useContacts'

const contact = (more: Partial<ListedContact>): ListedContact => ({
  ...contactOf({ ...emptyContactForm(), full_name: 'Grace Moyo', country_code: 'QL', poe_code: 'A' }),
  id: 1,
  ...more,
})
const SUPERVISOR = { role_key: 'DISTRICT_SUPERVISOR' }

it.each([
  [{ level: '' }, 'Escalation level is required.'],
  [{ level: 'NATIONAL' }, 'Your role cannot create contacts at that escalation level.'],
  [{ full_name: '  ' }, 'Full name is required.'],
  [{ phone: ' ' }, 'Provide at least one of email or phone.'],
  [{ phone: '', email: 'g@example.org' }, undefined],
  [{ poe_code: '' }, 'POE is required — every contact must be attached to a POE.'],
  [{}, undefined],
])('a contact with %o is held back for the right reason', (change, message) => {
  const form = formOf(contact({ phone: '1', district_code: 'Ambrel' }))
  expect(firstFault({ ...form, ...change }, SUPERVISOR)?.message).toBe(message)
})

it('saves what was typed: an empty priority is the first, and a contact that was off takes part again', () => {
  const form = formOf(contact({ is_active: 0, receives_low: 1 }))
  expect(contactOf({ ...form, priority_order: '' })).toMatchObject({
    priority_order: 1,
    is_active: true,
    receives_low: true,
  })
  expect(contactOf({ ...form, priority_order: '150' }).priority_order).toBe(150)
})

it('escalates to the same level or higher, within the country or to WHO', () => {
  const listed = [
    contact({ id: 1, level: 'DISTRICT' }),
    contact({ id: 2, level: 'POE' }),
    contact({ id: 3, level: 'WHO', country_code: 'QB' }),
    contact({ id: 4, level: 'NATIONAL', country_code: 'QB' }),
    contact({ id: 5, level: 'PHEOC', priority_order: 2 }),
    contact({ id: 6, level: 'PHEOC', priority_order: null, full_name: 'Tomas Aalto' }),
    contact({ id: 7, level: 'DISTRICT' }),
  ]
  const targets = escalationTargets(listed, { id: 1, level: 'DISTRICT', country_code: 'QL' })
  expect(targets.map(({ id }) => id)).toEqual([7, 6, 5, 3])
})

it('narrows, groups and counts the list, and offers to add only where something may be changed', () => {
  const listed = [
    contact({ id: 1, level: 'NATIONAL', poe_code: 'B', district_code: 'Dovrenna' }),
    contact({
      id: 2,
      level: 'POE',
      poe_code: 'B',
      district_code: 'Dovrenna',
      organisation: 'Harbour Clinic',
    }),
    contact({ id: 3, level: 'POE', district_code: 'Ambrel', can_edit_by_me: 1, receives_breach_alerts: 0 }),
  ]
  const shown = (change: object) =>
    groupedContacts(listed, { ...noFilters(), ...change }).map(
      ({ poe_code, level }) => `${poe_code} ${level}`,
    )
  expect(shown({})).toEqual(['A POE', 'B POE', 'B NATIONAL'])
  expect(shown({ search: ' harbour ' })).toEqual(['B POE'])
  expect(shown({ subscription: 'breach' })).toEqual(['B POE', 'B NATIONAL'])
  expect(jurisdictionTree(listed)[0]).toMatchObject({
    code: 'QL',
    count: 3,
    parts: [
      { code: 'Ambrel', count: 1 },
      { code: 'Dovrenna', count: 2, parts: [{ code: 'B', count: 2 }] },
    ],
  })
  const mayAdd = (place: object) => canAddHere(listed, { ...noFilters(), ...place }, 0, SUPERVISOR)
  expect([mayAdd({}), mayAdd({ district: 'Ambrel' }), mayAdd({ poe: 'B' })]).toEqual([true, true, false])
})

it('offers the places that an officer answers for', () => {
  const { poes } = BUILTIN_POE_BUNDLE
  const place = { country_code: 'QL', province_code: 'Orvane', district_code: '' }
  const managed = new Set(['bellmorra', 'ambrel'])
  expect(districtChoices(poes, place, managed).map(({ value }) => value)).toEqual(['Bellmorra'])
  const named = [{ ...poes[0]!, district: 'District Bellmorra', admin_level_1: 'Orvane' }]
  expect(districtChoices(named, place, managed)).toHaveLength(1)
  expect(countryPoeChoices(poes, 'QL')).toHaveLength(poes.length)
})
