import { expect, it, vi } from 'vitest'
import { DISEASES } from '@/intelligence/diseases'
import {
  browserDiseaseName,
  catalogSignLabel,
  catalogSymptomLabel,
  diseaseList,
  exposureEntries,
  overrideRuleList,
  overrideRulesFor,
} from './browserData'
import { DISEASE_CHIPS, filterDiseases, type ChipId } from './diseaseFilter'
import { incubationRange, typicalIncubation } from './diseaseWords'
import { useDiseaseBrowser } from './useDiseaseBrowser'

const found = (searchText: string, chip: ChipId | null = null) =>
  filterDiseases(diseaseList, chip, searchText).map(({ id }) => id)
const record = (id: string) => diseaseList.find((disease) => disease.id === id)!

it('sorts the knowledge base under its nine filters', () => {
  const counts = DISEASE_CHIPS.map(({ id }) => [id, found('', id).length])
  expect(Object.fromEntries(counts)).toEqual({
    tier1: 5,
    tier2: 19,
    critical: 19,
    vhf: 4,
    neuro: 7,
    idsr_pheic: 12,
    idsr_epidemic: 14,
    idsr_eradication: 8,
    idsr_other: 22,
  })
})

it('searches names, ids, syndromes, distinguishing signs and symptoms as plain text', () => {
  expect(found('awd non cholera')).toEqual(['awd_non_cholera'])
  expect(found('  \t ')).toHaveLength(diseaseList.length)
  expect(found('FEVER')).toEqual(found('fever'))
  expect(found('high_fever')).toEqual(
    diseaseList.filter((disease) => 'high_fever' in (disease.symptom_weights ?? {})).map(({ id }) => id),
  )
  expect(found('Rapid severe dehydration')).toEqual(['cholera'])
  for (const nowhere of ['≥38', '.*', 'mpox']) expect(found(nowhere)).toEqual([])
  expect(found('hiccups', 'vhf')).toEqual(['ebola_virus_disease'])
  expect(found('hiccups', 'tier1')).toEqual([])
})

it('takes each label from its own catalogue and falls back to the code in words', () => {
  const [redFlag] = overrideRuleList
  expect(redFlag!.and_any!.map(catalogSignLabel).slice(0, 2)).toEqual([
    'Direct contact with body fluids',
    'Contact with dead body / funeral exposure',
  ])
  expect(catalogSymptomLabel('constipation_or_so')).toBe('constipation or so')
  expect(browserDiseaseName('constructor')).toBe('constructor')
  expect(overrideRulesFor('constructor')).toEqual([])
  expect(exposureEntries(undefined)).toHaveLength(DISEASES.exposure_catalog.length)
})

it('counts the rules that boost a disease, without those for whole tiers', () => {
  expect(overrideRuleList).toHaveLength(9)
  const boosted = (count: number) => diseaseList.filter(({ id }) => overrideRulesFor(id).length === count)
  expect(boosted(2).map(({ id }) => id)).toEqual([
    'smallpox',
    'yellow_fever',
    'ebola_virus_disease',
    'marburg_virus_disease',
    'cchf',
  ])
  expect(boosted(1)).toHaveLength(9)
})

it.each([
  ['smallpox', '7–17d', '12-14d'],
  ['influenza_seasonal', '1–4d', '2d'],
  ['leprosy', '9–90d', '60 months'],
  ['maternal_death', '—', '—'],
  ['cluster_of_deaths', '—', '—'],
])('tells the incubation of %s', (id, range, typical) => {
  expect([incubationRange(record(id)), typicalIncubation(record(id))]).toEqual([range, typical])
})

it('goes from an exposure to a disease once its sheet is gone, and stays for a retired one', () => {
  vi.useFakeTimers()
  const browser = useDiseaseBrowser()
  const exposure = browser.exposureList[0]!
  browser.openExposureDetail(exposure)
  browser.openDiseaseFromExposure('mpox')
  vi.runAllTimers()
  expect([browser.selectedExposure.value, browser.selectedDisease.value]).toEqual([exposure, null])

  browser.openDiseaseFromExposure('cholera')
  expect([browser.selectedExposure.value, browser.selectedDisease.value]).toEqual([null, null])
  vi.advanceTimersByTime(150)
  expect(browser.selectedDisease.value).toBe(record('cholera'))
  vi.useRealTimers()
})
