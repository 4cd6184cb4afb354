import { reactive, ref } from 'vue'

/** What is wrong, by field. A field inside another is named by its path: "assignment.poe_code". */
export type Messages = Record<string, string | undefined>

const picture = (values: object) => JSON.stringify(values)

/**
 * What a long form holds: its values, what is wrong with them, and whether they changed since the last save.
 * `faultsOf` says everything that is wrong with the values; a form without rules leaves it out.
 */
export function createForm<Values extends object>(
  emptyValues: () => Values,
  faultsOf: (values: Values) => Messages = () => ({}),
) {
  const values = reactive(emptyValues()) as Values
  const messages = reactive<Messages>({})
  const saved = ref(picture(values))

  function clearMessages(): void {
    for (const field of Object.keys(messages)) delete messages[field]
  }

  /** Whether all is well, or the named fields are; what is not says so beside its field. */
  function check(...fields: string[]): boolean {
    const faults = Object.entries(faultsOf(values)).filter(([, fault]) => fault)
    const checked = fields.length ? faults.filter(([field]) => fields.includes(field)) : faults
    if (fields.length) for (const field of fields) delete messages[field]
    else clearMessages()
    Object.assign(messages, Object.fromEntries(checked))
    return checked.length === 0
  }

  /** From now on these values count as saved. */
  function settle(): void {
    saved.value = picture(values)
  }

  /** Begins anew: with a stored record, or empty. */
  function start(stored: Partial<Values> = {}): void {
    Object.assign(values, emptyValues(), stored)
    clearMessages()
    settle()
  }

  /** Back to what was last saved. */
  const discard = () => start(JSON.parse(saved.value) as Values)

  return {
    values,
    messages,
    check,
    start,
    settle,
    discard,
    isChanged: () => picture(values) !== saved.value,
  }
}
