import { expect, test } from 'vitest'
import { DISEASES } from '@/intelligence/diseases'
import { ALWAYS_NOTIFIABLE, ANNEX_2_DISEASES } from './reference'

test('the knowledge base knows every disease of the reference, else its thresholds would be missing unnoticed', () => {
  const unknown = [...ALWAYS_NOTIFIABLE, ...ANNEX_2_DISEASES]
    .map(({ disease_id }) => disease_id)
    .filter((id) => !DISEASES.getDiseaseById(id))
  expect(unknown).toEqual([])
})
