/** With "?tavrin-mock=1" in the page address, scans answer with a sample document and use no camera. */
export const isScanMocked = (): boolean =>
  new URLSearchParams(globalThis.location?.search).get('tavrin-mock') === '1'
