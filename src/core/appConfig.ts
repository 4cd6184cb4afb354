export const APP_CONFIG = Object.freeze({
  VERSION: '0.0.1',
  REFERENCE_DATA_VER: 'rda-2026-02-01',
  DB_NAME: 'poe_offline_db',
  MIN_SCHEMA_VERSION: 17,
  SYNC_RETRY_MS: 10_000,
  SYNC_TIMEOUT_MS: 8_000,
  DEVICE_ID_KEY: 'qt_poe_device_id',
})
