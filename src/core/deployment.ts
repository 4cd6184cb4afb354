declare global {
  /** Base address of the REST server, ending in "/api". Set once by the start-up. */
  var SERVER_URL: string | undefined
  /** The deployment's two-letter country code. Set once by the start-up. */
  var COUNTRY_CODE: string | undefined
}

const withoutTrailingSlashes = (address: string) => address.replace(/\/+$/, '')

/** Build-time settings. Empty outside services mean that nothing leaves the device. */
export const deployment = Object.freeze({
  serverAddress: withoutTrailingSlashes(import.meta.env?.VITE_SERVER_ADDRESS ?? ''),
  countryCode: (import.meta.env?.VITE_COUNTRY_CODE || 'QL').toUpperCase(),
  /** With its plus sign. */
  diallingCode: import.meta.env?.VITE_DIALLING_CODE || '+999',
  /** Of the officers' own service phones. */
  staffDiallingCode: import.meta.env?.VITE_STAFF_DIALLING_CODE || '+990',
  updateServer: withoutTrailingSlashes(import.meta.env?.VITE_UPDATE_SERVER ?? ''),
  translationServer: withoutTrailingSlashes(import.meta.env?.VITE_TRANSLATION_SERVER ?? ''),
  translationKey: import.meta.env?.VITE_TRANSLATION_KEY ?? '',
  cloudTranslationAddress: withoutTrailingSlashes(import.meta.env?.VITE_CLOUD_TRANSLATION_ADDRESS ?? ''),
  pageTranslationScript: import.meta.env?.VITE_PAGE_TRANSLATION_SCRIPT ?? '',
})

/** The country that this application serves. */
export const resolveOwnCountryCode = (): string =>
  (globalThis.COUNTRY_CODE || deployment.countryCode).toUpperCase()

/** The server's address without its "/api": the deployment's own, else the page's origin. */
export const defaultServerAddress = (): string =>
  deployment.serverAddress || globalThis.location?.origin || ''

export const serverBase = (): string =>
  withoutTrailingSlashes(String(globalThis.SERVER_URL ?? `${defaultServerAddress()}/api`))
