import { messageOf } from '@/core/errors'
import type { ScopeCodes, SyncFields } from '@/db/recordTypes'
import { createFigures } from './registerFigures'
import { createRegisterList } from './registerList'
import { createChangePull } from './serverChanges'
import type { ListedItem, RegisterRow, StoredRegister, Traits } from './storedRegister'

const JUST_NOW_MS = 1000

/**
 * A register while somebody looks at it: its list under filters that may change at any time, its figures, and what
 * changes on the server.
 */
export function openRegister<
  Kept extends SyncFields & ScopeCodes,
  Row extends RegisterRow,
  Item extends ListedItem,
  Looks extends Traits,
  Filters,
  Figure extends string,
>(
  register: StoredRegister<Kept, Row, Item, Looks, Filters, Figure>,
  filters: Filters,
  /** "list" is a whole reload, "changes" a pull. */
  onAnswer?: (to: 'list' | 'changes') => void,
) {
  const { store, logName, cursorKey, isNarrowed, fetchPage, storeItems } = register.source
  const { figures, pending, held, count, hear } = createFigures(register)

  const recount = (): Promise<void> =>
    count(list.state.isAnswered === true).catch((error: unknown) =>
      console.warn(`${logName} refreshIdbStats`, messageOf(error)),
    )

  /** The newest page, as the list has just asked for it: a first pull of changes begins with the same. */
  let newest: ReturnType<typeof fetchPage> | null = null
  const fetchListed: typeof fetchPage = (chosen, request) => {
    const answer = fetchPage(chosen, request)
    newest = request.page === 1 && !isNarrowed(chosen) ? answer : null
    // A pull that comes later would miss what has changed since.
    setTimeout(() => newest === answer && (newest = null), JUST_NOW_MS)
    return answer
  }
  function fetchChanges(page: number, changedSince: string | null): ReturnType<typeof fetchPage> {
    const listed = changedSince === null && page === 1 ? newest : null
    newest = null
    return listed ?? fetchPage(filters, { page, changedSince })
  }

  /** Pulls in a row without an answer. A single one may come to nothing on any network. */
  let unanswered = 0
  const listSource = { ...register, source: { ...register.source, fetchPage: fetchListed } }
  const list = createRegisterList(listSource, filters, {
    recount,
    onAnswer() {
      unanswered = 0
      hear(isNarrowed(filters) ? null : list.state.serverTotal)
      onAnswer?.('list')
    },
  })

  /** Shows what the device holds now. */
  async function refresh(): Promise<void> {
    await Promise.all([list.refresh(), list.scanDamaged()])
    await recount()
  }

  const changes = createChangePull<Item>({
    store,
    logName,
    cursorKey,
    fetchChanges,
    take: storeItems,
    async onTaken() {
      hear(null)
      await refresh()
      onAnswer?.('changes')
    },
    onPulled(isAnswered) {
      unanswered = isAnswered ? 0 : unanswered + 1
      list.state.isSilent = unanswered > 1
    },
  })

  return { ...list, refresh, changes, figures, pending, held }
}
