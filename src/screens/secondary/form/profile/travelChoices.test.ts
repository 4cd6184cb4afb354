import { expect, it } from 'vitest'
import { CHARTER } from '@/services/airlines'
import { emptyCaseForm } from '../caseFormState'
import { changeAirline, changeTransport, documentTypes } from './travelChoices'

it('takes away what another means of transport does not have', () => {
  const state = emptyCaseForm()
  Object.assign(state.profile, { travel_document_type: 'BORDER_PASS', vehicle_reg: 'QL 1234' })
  changeTransport(state, 'AIR')
  expect(state.profile).toMatchObject({ travel_document_type: '', vehicle_reg: '' })
  expect(documentTypes('AIR')).not.toHaveProperty('BORDER_PASS')
  changeAirline(state, 'Emirates')
  state.profile.conveyance_identifier = 'EK721'
  changeTransport(state, 'SEA')
  expect(state).toMatchObject({ airlineChoice: '', profile: { airline: '', conveyance_identifier: 'EK721' } })
})

it('keeps the name of a charter while the officer looks at other airlines', () => {
  const state = emptyCaseForm()
  changeAirline(state, 'Emirates')
  changeAirline(state, CHARTER)
  expect(state.profile.airline).toBe('')
  state.profile.airline = 'Relief flight 7'
  changeAirline(state, '')
  changeAirline(state, CHARTER)
  expect(state.profile.airline).toBe('Relief flight 7')
})
