/** Airports that travellers commonly come from, by country. Those where the system is deployed come first. */
const AIRPORTS: Readonly<Record<string, string>> = {
  QL: 'QQA QQB QQC',
  QB: 'QQD QQE',
  QH: 'QQF QQG',
  QT: 'QQH QQJ',

  AO: 'LAD',
  CD: 'FIH FBM',
  EG: 'CAI HBE',
  ET: 'ADD DIR',
  GH: 'ACC KMS',
  KE: 'NBO MBA',
  MA: 'CMN RAK',
  NG: 'LOS ABV KAN',
  RW: 'KGL',
  SN: 'DSS',
  UG: 'EBB',
  ZA: 'JNB CPT DUR',
  ZW: 'HRE VFA',

  AE: 'DXB',
  QA: 'DOH',
  TR: 'IST',

  DE: 'FRA',
  FR: 'CDG',
  GB: 'LHR',
  NL: 'AMS',

  CA: 'YYZ',
  US: 'JFK IAD',

  CN: 'CAN',
  SG: 'SIN',
  TH: 'BKK',
}

/** From an airport's code to the two-letter code of its country. */
export const IATA_COUNTRY: Readonly<Record<string, string>> = Object.freeze(
  Object.fromEntries(
    Object.entries(AIRPORTS).flatMap(([country, codes]) =>
      codes.split(' ').map((airport) => [airport, country]),
    ),
  ),
)
