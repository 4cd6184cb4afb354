import { expect, it } from 'vitest'
import { menuFor } from './menu'

const shown = (role_key: string | null) =>
  menuFor({ role_key }).map(({ title, items }) => [title, items.map((item) => item.label)])

it('shows an unknown role only what needs no permission', () => {
  expect(shown('VISITOR')).toEqual([
    [undefined, ['Welcome Briefing', 'Dashboard']],
    ['SCREENING', []],
    ['SETTINGS', ['App Settings']],
    [undefined, ['Sign Out']],
  ])
})

it('keeps administration from a screener and alert work with those who do it', () => {
  const titles = shown('SCREENER').map(([title]) => title)
  expect(titles).toEqual([undefined, 'SCREENING', 'ALERTS', 'SETTINGS', undefined])
  expect(shown('SCREENER')[2]).toEqual(['ALERTS', ['Active Alerts']])
  expect(shown('NATIONAL_ADMIN')).toHaveLength(9)
})
