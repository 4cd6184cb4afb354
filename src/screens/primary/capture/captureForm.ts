import { reactive } from 'vue'
import type { TravelDirection } from '@/db/recordTypes'
import { plainDigits } from '@/core/text'
import { t, tWith } from '@/i18n/displayLanguage'
import { typedTemperature, type CaptureValues, type CardinalSign } from '@/records/primaryScreening'
import { FEVER_C, HIGH_FEVER_C } from '@/records/temperature'

const TEMPERATURE_MIN = 30
const TEMPERATURE_MAX = 43
export const NAME_MAX_LENGTH = 150
const NAME_MIN_LENGTH = 2
/** From here on a traveller can't be called free of symptoms. */
const CERTAIN_FEVER_C = 38
const COLD_C = 35

export interface CaptureFormValues {
  direction: TravelDirection | null
  gender: CaptureValues['gender'] | null
  /** As typed. */
  temperature: string
  symptoms: 0 | 1 | null
  name: string
  signs: CardinalSign[]
  document: NonNullable<CaptureValues['document']>
  /** What the document filled in, and what of it is uncertain; null without a document. */
  scanned: ScannedValues | null
  /** The record that he is being stored as: the page may end before it hears that he is. */
  uuid: string | null
}

interface ScannedValues {
  name?: string
  gender?: CaptureValues['gender']
  doubts: readonly string[]
}

type Message = 'direction' | 'gender' | 'symptoms' | 'name' | 'temp' | 'tempWarn'

const FEVER_WARNING = 'Fever ≥38.5°C IS a clinical symptom. Mark "Symptomatic" or clear temperature.'
const COLD_WARNING = 'Hypothermia (<35°C) — unusual for a walking traveler. Verify reading.'

const emptyValues = (): CaptureFormValues => ({
  direction: null,
  gender: null,
  temperature: '',
  symptoms: null,
  name: '',
  signs: [],
  document: {},
  scanned: null,
  uuid: null,
})

/** One traveller at a time: what was entered, what is wrong with it, and whether it can be saved. */
export function createCaptureForm() {
  const values = reactive(emptyValues())
  const messages = reactive<Partial<Record<Message, string>>>({})

  const clearMessages = (...names: Message[]) => names.forEach((name) => delete messages[name])
  const degrees = () => typedTemperature(values.temperature)

  function empty(): void {
    Object.assign(values, emptyValues())
    clearMessages('direction', 'gender', 'symptoms', 'name', 'temp', 'tempWarn')
  }

  function choose<Field extends 'direction' | 'gender' | 'symptoms' | 'name'>(
    field: Field,
    value: CaptureFormValues[Field],
  ): void {
    ;(values as CaptureFormValues)[field] = value
    clearMessages(field)
  }

  /** The sign of fever follows the reading, whatever the officer says about symptoms. */
  function setTemperature(text: string): void {
    const before = degrees()
    values.temperature = text
    const now = degrees()
    if (Object.is(now, before)) return
    const others = values.signs.filter((sign) => sign !== 'temperature')
    if (now === null || !(now >= FEVER_C)) values.signs = others
    else if (others.length === values.signs.length) values.signs = [...others, 'temperature']
  }

  const feverWarning = (value: number) =>
    value >= HIGH_FEVER_C && values.symptoms === 0 ? t(FEVER_WARNING) : undefined

  function warn(text: string | undefined): void {
    if (text) messages.tempWarn = text
  }

  function checkTemperatureLive(): void {
    clearMessages('temp', 'tempWarn')
    const value = degrees()
    if (value === null || Number.isNaN(value)) return
    if (values.temperature.replace(/\D/g, '').length < 2) return
    warn(feverWarning(value) ?? (value >= TEMPERATURE_MIN && value < COLD_C ? t(COLD_WARNING) : undefined))
  }

  function typeTemperature(text: string): void {
    setTemperature(plainDigits(text))
    checkTemperatureLive()
  }

  function clearTemperature(): void {
    setTemperature('')
    clearMessages('temp', 'tempWarn')
  }

  function refuseTemperature(reason: string): false {
    setTemperature('')
    messages.temp = reason
    return false
  }

  /** Whether the temperature may be saved. A value that can't be true is taken out, and the reason stays. */
  function checkTemperature(): boolean {
    clearMessages('temp', 'tempWarn')
    const value = degrees()
    if (value === null) return true
    if (Number.isNaN(value)) return refuseTemperature(t('Not a valid number — cleared.'))
    if (value < TEMPERATURE_MIN)
      return refuseTemperature(
        tWith('{value}°C is below survivable body temp (min 30°C). Cleared.', { value }),
      )
    if (value > TEMPERATURE_MAX)
      return refuseTemperature(tWith('{value}°C exceeds survivable limit (max 43°C). Cleared.', { value }))
    warn(feverWarning(value) ?? (value < COLD_C ? t(COLD_WARNING) : undefined))
    return true
  }

  const isBegun = () =>
    Boolean(
      values.direction || values.gender || values.temperature || values.symptoms !== null || values.name,
    )

  /** A certain fever and "no symptoms" contradict each other. */
  const isFeverDenied = () => (degrees() ?? 0) >= CERTAIN_FEVER_C && values.symptoms === 0

  const isNameMissing = () => values.symptoms === 1 && values.name.trim().length < NAME_MIN_LENGTH

  function validateCapture(): boolean {
    clearMessages('direction', 'gender', 'symptoms', 'name')
    if (!values.direction) messages.direction = t('Required')
    if (!values.gender) messages.gender = t('Required')
    if (values.symptoms === null) messages.symptoms = t('Required — IHR triage decision')
    if (isNameMissing()) messages.name = t('Full name required for referral traceability (WHO IHR Art. 23)')
    if (isFeverDenied())
      messages.symptoms = t(
        'Fever ≥38°C detected — fever is a symptom. Mark "Symptomatic" or clear the temperature.',
      )
    const value = degrees()
    if (checkTemperature() && value !== null && value < COLD_C && values.symptoms === 0)
      messages.tempWarn = t('Hypothermia (<35°C) in a walking traveler is unusual. Consider rechecking.')
    return !(messages.direction || messages.gender || messages.symptoms || messages.name || messages.temp)
  }

  /** What is still to be done before this traveller can be saved; empty when nothing is. */
  function nextStep(): string {
    if (!values.direction) return t('Select traveler direction')
    if (!values.gender) return t('Select sex')
    if (values.symptoms === null) return t('Confirm symptoms decision')
    if (isFeverDenied()) return t('Fever detected — mark Symptomatic or clear temperature')
    if (isNameMissing()) return t('Enter traveler name for referral traceability')
    return messages.temp ?? ''
  }

  return {
    values,
    messages,
    empty,
    choose,
    typeTemperature,
    clearTemperature,
    checkTemperature,
    validateCapture,
    nextStep,
    isBegun,
    degrees,
    isFeverDenied,
  }
}

export type CaptureForm = ReturnType<typeof createCaptureForm>

/** The values of a form that has passed its checks, as plain data. */
export function toCapture({ values }: CaptureForm): CaptureValues {
  return {
    direction: values.direction!,
    gender: values.gender!,
    temperature: values.temperature,
    symptomsPresent: values.symptoms === 1,
    name: values.name,
    signs: [...values.signs],
    document: { ...values.document },
    client_uuid: values.uuid,
  }
}
