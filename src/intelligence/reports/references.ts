/** Works that the reports name as their sources, in the short form that reads well inside a sentence. */

export const TEXTBOOK = "Mandell's Principles and Practice of Infectious Diseases (9th edition)"
export const TRAVEL_MEDICINE_NETWORK = 'GeoSentinel travel-medicine surveillance network'
