/*
 * Who changes a record starts from what he has read of it, its base. What he did is the difference between the base
 * and what he holds now: that is laid over the newest state, and nothing else of his copy takes anything back.
 */

type Fields = Record<string, unknown>

/** What a row of a list is about. Its key is no name: it differs from one device to the other. */
const ROW_SUBJECTS = [
  'symptom_code',
  'exposure_code',
  'action_code',
  'disease_code',
  'country_code',
  'travel_role',
] as const

/** Fields that say something only together. */
const UNITS: readonly (readonly string[])[] = [
  ['temperature_value', 'temperature_unit'],
  ['travel_document_type', 'travel_document_number'],
  ['current_district_id', 'current_ta_id', 'current_village_id'],
  ['home_district_id', 'home_ta_id', 'home_village_id'],
  ['province_id', 'district_id'],
  ['country_code', 'province_code', 'pheoc_code', 'district_code', 'poe_code'],
]

const isFields = (value: unknown): value is Fields =>
  value !== null && typeof value === 'object' && !Array.isArray(value)

/** A list's rows by what they are about, or null where they don't say. The same may stand in a list twice. */
function rowsBySubject(list: unknown): Fields | null {
  if (!Array.isArray(list)) return null
  const rows: Fields = {}
  for (const row of list as unknown[]) {
    const subject = isFields(row) && ROW_SUBJECTS.map((field) => row[field] ?? '').join(' ')
    if (!subject || !subject.trim()) return null
    let name = subject
    for (let count = 2; name in rows; count += 1) name = `${subject} ${count}`
    rows[name] = row
  }
  return rows
}

/** Nothing entered is nothing entered, however it is written. */
const plain = (value: unknown): unknown =>
  value === '' || value === undefined || (Array.isArray(value) && !value.length) ? null : value

/** What only its own device knows of a row. */
const OWN_FIELDS: readonly string[] = ['client_uuid', 'secondary_screening_id', 'sync_status']

const fieldsOf = (...records: Fields[]): string[] =>
  [...new Set(records.flatMap(Object.keys))].filter((field) => !OWN_FIELDS.includes(field))

export function isSame(one: unknown, other: unknown): boolean {
  const [first, second] = [plain(one), plain(other)]
  if (first === second) return true
  if (Array.isArray(first) && Array.isArray(second)) {
    const [rows, others] = [rowsBySubject(first), rowsBySubject(second)]
    if (rows && others) return isSame(rows, others)
    return first.length === second.length && first.every((each, at) => isSame(each, second[at]))
  }
  return (
    isFields(first) &&
    isFields(second) &&
    fieldsOf(first, second).every((field) => isSame(first[field], second[field]))
  )
}

/**
 * The fields that differ between the two, with those that belong to them. An entry that is in `theirs` too goes alone:
 * what they hold beside it belongs to it.
 */
export function changedFields(base: object | null | undefined, mine: object, theirs?: object): string[] {
  const [was, is] = [(base ?? {}) as Fields, mine as Fields]
  const changed = fieldsOf(was, is).filter((field) => !isSame(was[field], is[field]))
  const isShared = (field: string) => theirs && isSame(is[field], (theirs as Fields)[field])
  const together = changed.flatMap(
    (field) => (!isShared(field) && UNITS.find((unit) => unit.includes(field))) || [field],
  )
  return [...new Set(together)].filter((field) => field in was || field in is)
}

/** The same field on three sides, where it has parts that are merged one by one. */
function partsOf(base: unknown, mine: unknown, theirs: unknown): [Fields, Fields, Fields] | null {
  if (isFields(mine) && isFields(theirs)) return [isFields(base) ? base : {}, mine, theirs]
  const sides = [base, mine, theirs]
  // What is empty on all sides is no list.
  if (!sides.some(Array.isArray)) return null
  const [was, own, other] = sides.map((list) => rowsBySubject(list ?? []))
  return was && own && other ? [was, own, other] : null
}

function put(fields: Fields, name: string, value: unknown): void {
  if (value === undefined) delete fields[name]
  else fields[name] = value
}

/** Rows in the form in which `mine` has them: a map, or a list in which none of its own rows moves. */
function asIn(mine: unknown, rows: Fields): unknown {
  if (isFields(mine)) return rows
  const names = new Set([...Object.keys(rowsBySubject(mine ?? []) ?? {}), ...Object.keys(rows)])
  return [...names].filter((name) => name in rows).map((name) => rows[name])
}

/** Whether a row tells of a sign or an exposure. Fever marks say nothing by themselves: they go with the reading. */
const isFound = (row: unknown): boolean =>
  isFields(row) &&
  !String(row.symptom_code).endsWith('fever') &&
  (row.is_present === 1 || row.response === 'YES')

/** Whether somebody has found what the other did not know of: no "No" takes that back unseen. */
const isGraver = (was: unknown, own: unknown, other: unknown): boolean =>
  isFound(other) && !isFound(was) && !isFound(own)

/** Signs as they were before the thermometer told of a fever. */
const beforeReading = (signs: Fields): Fields =>
  Object.fromEntries(
    Object.entries(signs).map(([name, row]) =>
      name.trim().endsWith('fever') ? [name, { ...(row as Fields), is_present: null }] : [name, row],
    ),
  )

/** `theirs` with everything on top that was changed from `base` to `mine`. */
export function merge<T extends object>(base: object | null | undefined, mine: T, theirs: object): T {
  const [was, own, other] = [(base ?? {}) as Fields, mine as Fields, theirs as Fields]
  const merged: Fields = { ...other }
  for (const field of OWN_FIELDS) if (field in own) merged[field] = own[field]
  const changed = changedFields(was, own, other)
  const lists = Object.keys(own).filter((field) => Array.isArray(own[field]) && field in other)
  // Fever marks stand for the reading, also for one that leaves them as they were.
  const isMeasured = changed.some((field) => ['temperature_value', 'vitals'].includes(field))
  const signs = isMeasured && own.symptoms && other.symptoms ? ['symptoms'] : []
  for (const field of new Set([...changed, ...lists, ...signs])) {
    if (isGraver(was[field], own[field], other[field])) continue
    const parts = partsOf(was[field], own[field], other[field])
    if (parts && signs.includes(field)) parts[0] = beforeReading(parts[0])
    if (parts) merged[field] = asIn(own[field], merge(...parts))
    else if (changed.includes(field)) put(merged, field, own[field])
  }
  return merged as T
}

/** `base` as it is known now: what the other side holds of what was `sent` has arrived, though no answer came. */
export function withArrived(base: object, sent: object, theirs: object): object {
  const [was, own, other] = [base as Fields, sent as Fields, theirs as Fields]
  const known: Fields = { ...was }
  for (const field of changedFields(was, own)) {
    const parts = partsOf(was[field], own[field], other[field])
    if (parts) known[field] = asIn(own[field], withArrived(...parts) as Fields)
    else if (isSame(own[field], other[field])) put(known, field, own[field])
  }
  return known
}

/** What both sides have changed, each to something else, and `mine` holds. */
export const contradictions = (base: object | null | undefined, mine: object, theirs: object): string[] =>
  changedFields(base, mine, theirs).filter((field) => {
    const [was, own, other] = [base ?? {}, mine, theirs].map((record) => (record as Fields)[field])
    if (isGraver(was, own, other)) return false
    const parts = partsOf(was, own, other)
    return parts ? contradictions(...parts).length > 0 : !isSame(was, other) && !isSame(own, other)
  })

/** The signs and exposures of a case for which `isMeant` holds. */
const codesIn = (state: object, isMeant: (row: Fields) => boolean): string[] =>
  ['symptoms', 'exposures']
    .flatMap((list) => Object.values((state as Fields)[list] ?? {}) as Fields[])
    .filter(isMeant)
    .map(({ symptom_code, exposure_code }) => String(symptom_code ?? exposure_code))

/** The signs and exposures that somebody has found. */
export const foundIn = (state: object): string[] => codesIn(state, isFound)

/** Those that were ruled out in `mine`, and are found `now`. */
export function foundSince(mine: object, now: object): string[] {
  const ruledOut = codesIn(mine, ({ is_present, response }) => is_present === 0 || response === 'NO')
  return foundIn(now).filter((code) => ruledOut.includes(code))
}
