import { expect, it } from 'vitest'
import { diseaseList } from '../browserData'
import { byPoints, gateBlocks, onsetPeriodLabel, pointsText, weightRows } from './scoring'

const record = (id: string) => diseaseList.find((disease) => disease.id === id)!

it('orders points from either end and keeps the order of equals', () => {
  const points = { a: -4, b: -16, c: -4, d: -8 }
  expect(byPoints(points, 'lowest').map(({ code }) => code)).toEqual(['b', 'd', 'a', 'c'])
  expect(byPoints(points, 'highest').map(({ code }) => code)).toEqual(['a', 'c', 'd', 'b'])
})

it("measures each symptom against the disease's strongest", () => {
  const rows = weightRows(record('cholera'))
  expect(rows[0]).toMatchObject({ code: 'rice_water_diarrhea', share: 1, tone: 'critical', isHallmark: true })
  expect(rows.at(-1)).toMatchObject({ points: 4, share: 4 / 35, tone: 'neutral', isHallmark: false })
  expect(weightRows(record('cluster_of_deaths'))).toEqual([])
})

it('shows only gates that ask for something', () => {
  const titles = (id: string) => gateBlocks(record(id).gates).map(({ title }) => title)
  expect(titles('smallpox')).toEqual(['ALL REQUIRED', 'ANY REQUIRED'])
  expect(titles('polio')).toContain('HARD FAIL IF ABSENT')
  expect(titles('cluster_of_deaths')).toEqual([])
})

it.each([
  ['days_since_onset_7_to_17', '7–17'],
  ['days_since_onset_7_or_more', '7+ days'],
])('reads %s as %s', (key, label) => {
  expect(onsetPeriodLabel(key)).toBe(label)
})

it('signs what is added and leaves nothing unsigned', () => {
  expect([12, 0, -14].map(pointsText)).toEqual(['+12 pts', '0 pts', '-14 pts'])
})
