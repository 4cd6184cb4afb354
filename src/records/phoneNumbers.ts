import { deployment } from '@/core/deployment'

/** Phone numbers as officers type them, brought to the form in which they are stored. */

const code = () => deployment.diallingCode
const digitsAndPlus = (typed: unknown): string => String(typed ?? '').replace(/[^\d+]/g, '')

/** "+" and digits; empty when there are none. */
export function internationalPhone(typed: unknown): string {
  const number = digitsAndPlus(typed).replace(/^00/, '+')
  if (!number) return ''
  const national = number.replace(/^0/, code())
  return national.startsWith('+') ? national : `+${national}`
}

export const isInternationalPhone = (typed: unknown): boolean =>
  /^\+\d{8,15}$/.test(internationalPhone(typed))

/** A number of this country, whichever way it was typed. */
export function nextOfKinPhone(typed: unknown): string {
  const digits = code().slice(1)
  const number = digitsAndPlus(typed)
  if (!number) return ''
  if (number.startsWith(`00${digits}`)) return `+${number.slice(2)}`
  if (number.startsWith(digits)) return `+${number}`
  if (number.startsWith('0')) return code() + number.slice(1)
  return number.startsWith('+') ? number : code() + number
}

/** An empty field is no mistake. */
export function isNextOfKinPhone(typed: unknown): boolean {
  const number = nextOfKinPhone(typed)
  return !number || (number.startsWith(code()) && /^\d{7,9}$/.test(number.slice(code().length)))
}
