import { afterEach, expect, it, vi } from 'vitest'
import { effect, ref } from 'vue'
import { emitPageEvent } from '@/core/pageEvents'
import { lookupOnlineTranslation } from '@/i18n/displayLanguage'
import { EXPOSURES } from '@/intelligence/exposures/exposureCatalogue'
import { SYMPTOM_GROUPS } from '@/records/symptomGroups'
import { setTravellerLang, TRAVELLER_LABELS, translateForTraveller, travellerLang } from './travellerLanguage'

vi.mock('@/i18n/displayLanguage')
const online = vi.mocked(lookupOnlineTranslation)

afterEach(() => setTravellerLang('en'))

it('has every question and sign that a traveller is asked about, in all languages', () => {
  const asked = [
    ...SYMPTOM_GROUPS.flatMap(({ label, symptoms }) => [label, ...symptoms.map((symptom) => symptom.label)]),
    ...Object.values(EXPOSURES.CATEGORY_LABELS),
    ...EXPOSURES.getAll().map(({ label }) => label),
  ].filter((label) => label !== 'Fever') // The thermometer answers it.
  expect(asked.filter((label) => !Object.hasOwn(TRAVELLER_LABELS, label))).toEqual([])
  for (const lang of ['zh', 'fr', 'es', 'pt'])
    expect(Object.keys(TRAVELLER_LABELS).filter((label) => !TRAVELLER_LABELS[label]![lang])).toEqual([])
})

it.each([
  ['es', 'Unknown', 'No sé'],
  ['en', 'Unknown', 'Unknown'],
  ['xx', 'Unknown', 'Unknown'],
  ['fr', 'toString', 'toString'],
])('in %s shows "%s" as "%s"', (lang, label, shown) => {
  online.mockImplementation((text) => text ?? '')
  setTravellerLang(lang)
  expect(translateForTraveller(label)).toBe(shown)
})

it('shows other texts in English until a translation arrives', () => {
  const shown = ref('')
  online.mockImplementation((text) => text ?? '')
  setTravellerLang('fr')
  effect(() => (shown.value = translateForTraveller('Have you been ill?')))
  expect(shown.value).toBe('Have you been ill?')
  online.mockReturnValue('Avez-vous été malade ?')
  emitPageEvent('i18n:translation-ready', { lang: 'fr', count: 1 })
  expect(shown.value).toBe('Avez-vous été malade ?')
  expect(travellerLang.value).toBe('fr')
})
