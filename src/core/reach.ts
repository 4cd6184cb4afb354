/** Ways to reach somebody, handed to the device's dialler and mail program. */

/** What a dialler understands of a phone number as typed. */
export const cleanPhone = (phone: unknown): string => String(phone ?? '').replace(/[^+\d]/g, '')

export const callLink = (phone: unknown): string => `tel:${cleanPhone(phone)}`

/** Nothing typed as an address can add a recipient or a text of its own. */
export const mailLink = (address: string): string =>
  `mailto:${encodeURIComponent(address).replaceAll('%40', '@')}`
