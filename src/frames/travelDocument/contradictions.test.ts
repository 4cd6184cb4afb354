import { expect, it } from 'vitest'
import { parseTravelDocument } from '@/services/travelDocument/parseTravelDocument'
import { contradictions, type EnteredTraveller } from './contradictions'

/** A woman of France, born on 12 August 1974. */
const PASSPORT = 'P<FRAERIKSSON<<ANNA<MARIA<<<<<<<<<<<<<<<<<<<\nL898902C36FRA7408122F1204159ZE184226B<<<<<10'

it.each<[string, EnteredTraveller, string[]]>([
  ['an empty form', {}, []],
  ['a name in another order', { name: 'eriksson anna', sex: 'FEMALE' }, []],
  ['initials and accents', { name: 'Á. M. Eriksson', sex: 'UNKNOWN' }, []],
  ['an age that is a birthday off', { name: 'Anna', born: '1975-01-01' }, []],
  [
    'a husband',
    { name: 'Peter Eriksson', sex: 'MALE', born: '1971-05-03', nationality: 'KE' },
    [
      'Name: Anna Maria Eriksson, not Peter Eriksson',
      'Sex: Female, not Male',
      'Born: 12 Aug 1974, not 03 May 1971',
      'Nationality: France, not Kenya',
    ],
  ],
  [
    'a daughter of the same name',
    { name: 'Anna Eriksson', born: '2009-01-01', nationality: 'FR' },
    ['Born: 12 Aug 1974, not 2009'],
  ],
])('%s', (_, entered, said) => {
  expect(contradictions(entered, parseTravelDocument(PASSPORT)!)).toEqual(said)
})
