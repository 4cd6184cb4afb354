/**
 * Puts the type and transport mode of a point of entry into words and a symbol. A missing code is
 * treated as a land border, and an unknown one still gives something to show.
 */
const TYPE_LABELS: Readonly<Record<string, string>> = {
  airport: 'International Airport',
  airstrip: 'Airstrip',
  land_border: 'Land Border Post',
  port: 'Lake / River Port',
  island_entry: 'Island Entry Point',
  sea_port: 'Sea Port',
}
const MODE_LABELS: Readonly<Record<string, string>> = { land: 'Land', air: 'Air', water: 'Water', sea: 'Sea' }

/**
 * A plain lookup of a key such as "constructor" would find what objects inherit, not a label.
 */
const own = (labels: Readonly<Record<string, string>>, key: string) =>
  Object.hasOwn(labels, key) ? labels[key] : undefined
const capitalised = (text: string) => text.replace(/(^|\s)\S/g, (first) => first.toUpperCase())

export function poeTypeLabel(type: string | null | undefined): string {
  if (!type) return 'Border Post'
  return own(TYPE_LABELS, type) ?? capitalised(type.replaceAll('_', ' '))
}

export function transportModeLabel(mode: string | null | undefined): string {
  if (!mode) return 'Land'
  return own(MODE_LABELS, mode) ?? mode.charAt(0).toUpperCase() + mode.slice(1)
}

export function modeMark(mode: string | null | undefined): string {
  // Anything that is neither land nor air gets the ferry, unknown modes included.
  if (!mode || mode === 'land') return '🚙'
  return mode === 'air' ? '✈️' : '⛴️'
}
