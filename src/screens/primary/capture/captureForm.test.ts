import { describe, expect, it } from 'vitest'
import { createCaptureForm, type CaptureForm } from './captureForm'

const TEMPERATURE_CASES: [typed: string, symptoms: 0 | 1, left: string, error: string, warning: string][] = [
  ['36,8', 0, '36,8', '', ''],
  ['45', 1, '', '45°C exceeds survivable limit (max 43°C). Cleared.', ''],
  ['29.9', 0, '', '29.9°C is below survivable body temp (min 30°C). Cleared.', ''],
  ['3x', 0, '', 'Not a valid number — cleared.', ''],
  ['34', 1, '34', '', 'Hypothermia (<35°C) — unusual for a walking traveler. Verify reading.'],
  ['38.2', 0, '38.2', '', ''],
  ['38.5', 0, '38.5', '', 'Fever ≥38.5°C IS a clinical symptom. Mark "Symptomatic" or clear temperature.'],
  ['38.5', 1, '38.5', '', ''],
]

function filled(symptoms: 0 | 1 = 0): CaptureForm {
  const form = createCaptureForm()
  form.choose('direction', 'ENTRY')
  form.choose('gender', 'FEMALE')
  form.choose('symptoms', symptoms)
  return form
}

describe('the temperature', () => {
  it.each(TEMPERATURE_CASES)('%s with symptoms %s leaves "%s"', (typed, symptoms, left, error, warning) => {
    const form = filled(symptoms)
    form.typeTemperature(typed)
    expect(form.checkTemperature()).toBe(!error)
    expect(form.values.temperature).toBe(left)
    expect([form.messages.temp ?? '', form.messages.tempWarn ?? '']).toEqual([error, warning])
  })

  it('warns of cold only once two digits are typed', () => {
    const form = filled()
    form.typeTemperature('3')
    expect(form.messages.tempWarn).toBeUndefined()
    form.typeTemperature('34')
    expect(form.messages.tempWarn).toContain('Hypothermia')
  })

  it('ticks the sign of fever by itself, and leaves it to the officer until the reading changes', () => {
    const form = filled()
    form.values.signs = ['cough']
    form.typeTemperature('37.5')
    expect(form.values.signs).toEqual(['cough', 'temperature'])
    form.values.signs = ['cough']
    form.typeTemperature('37.50')
    expect(form.values.signs).toEqual(['cough'])
    form.typeTemperature('37.6')
    form.typeTemperature('')
    expect(form.values.signs).toEqual(['cough'])
  })
})

it('leads to a complete traveller step by step', () => {
  const form = createCaptureForm()
  const steps = [form.nextStep()]
  const then = (act: () => void) => {
    act()
    steps.push(form.nextStep())
  }
  then(() => form.choose('direction', 'ENTRY'))
  then(() => form.choose('gender', 'MALE'))
  then(() => {
    form.typeTemperature('38')
    form.choose('symptoms', 0)
  })
  then(() => form.choose('symptoms', 1))
  then(() => form.choose('name', ' J '))
  then(() => form.choose('name', 'Jo'))
  expect(steps).toEqual([
    'Select traveler direction',
    'Select sex',
    'Confirm symptoms decision',
    'Fever detected — mark Symptomatic or clear temperature',
    'Enter traveler name for referral traceability',
    'Enter traveler name for referral traceability',
    '',
  ])
  expect(form.validateCapture()).toBe(true)
})

it('names everything that is missing, and forgets it once it is mended', () => {
  const form = createCaptureForm()
  expect(form.validateCapture()).toBe(false)
  expect(Object.keys(form.messages).sort()).toEqual(['direction', 'gender', 'symptoms'])

  const feverish = filled()
  feverish.typeTemperature('38.1')
  expect(feverish.validateCapture()).toBe(false)
  feverish.clearTemperature()
  expect(feverish.validateCapture()).toBe(true)
})
