import { expect, it, vi } from 'vitest'
import { printedPoe, reportHead } from './reportHead'

const user = { role_key: 'POE_ADMIN', full_name: 'محمد علي', username: '20417', poe_code: 'QL-07' }
vi.mock('@/access/session', () => ({ readSignedInUser: () => user }))

it('names officer and place on paper, also where their names have none of its letters', () => {
  vi.stubGlobal('POE_MAIN', { poes: [{ poe_code: 'QL-07', poe_name: 'ميناء 7' }] })
  const { officer, scope, context } = reportHead({ title: '', subtitle: '', what: '', period: '7d', poe: '' })
  expect([officer.name, scope.label, printedPoe('QL-07')]).toEqual(['20417', 'QL-07', 'QL-07'])
  expect(context).toMatchObject({ who: '20417 (POE_ADMIN) at QL-07', where: 'POE: QL-07' })
})
