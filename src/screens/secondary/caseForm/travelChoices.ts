/** What a traveller's journey can be, as the profile offers it. */
export const TRANSPORT_MODES = Object.freeze({ LAND: 'Land', AIR: 'Air', SEA: 'Water' })

export const DOCUMENT_TYPES = Object.freeze({
  PASSPORT: 'Passport',
  BORDER_PASS: 'Border Pass',
  TRAVEL_DOCUMENT: 'Travel Document',
})

export const PURPOSES = Object.freeze({
  TOURISM: 'Tourism / Holiday',
  BUSINESS: 'Business',
  VISITING_FAMILY: 'Visiting family / friends',
  RETURNING_RESIDENT: 'Returning resident',
  WORK: 'Work / Employment',
  STUDY: 'Study / Education',
  MEDICAL: 'Medical / Health',
  OFFICIAL: 'Official / Government',
  CONFERENCE: 'Conference / Meeting',
  TRANSIT: 'Transit',
  OTHER: 'Other',
})
