import { reactive, readonly, ref } from 'vue'
import { readSignedInUser } from '@/access/session'
import { listedIn, refusal, requestJson } from '@/core/http'

const DIRECTORY_PAGE_SIZE = 30
const SEARCH_AFTER_MS = 280

/** An account as the server lists it. */
export interface DirectoryEntry {
  id: number
  full_name?: string | null
  name?: string | null
  username?: string | null
  role_key?: string | null
  is_active?: boolean | number | null
  poe_code?: string | null
  district_code?: string | null
  pheoc_code?: string | null
  province_code?: string | null
  country_code?: string | null
  phone?: string | null
  email?: string | null
}

interface Wanted {
  search: string
  role_key: string
}

/** The colleagues on the server, a page at a time. One request at a time: a newer one silences the older. */
export function createDirectoryList(toast: (text: string) => void) {
  const state = reactive({
    entries: [] as DirectoryEntry[],
    isLoading: false,
    hasMore: false,
    /** The server did not list what it was asked for first; what is shown is from before. */
    hasFailed: false,
  })
  const role = ref('')
  let typed = ''
  /** What the listed entries answer to: more of them must not be more of something else. */
  let listed: Wanted = { search: '', role_key: '' }
  let page = 0
  let received = 0
  let current = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined

  async function loadDirectoryPage(reset: boolean): Promise<void> {
    if (reset) {
      clearTimeout(timer)
      const before = listed
      listed = { search: typed.trim(), role_key: role.value }
      page = received = 0
      state.hasMore = false
      // The same question again may fail: its old answer is better than none.
      if (listed.search !== before.search || listed.role_key !== before.role_key) state.entries = []
    }
    current.abort()
    const request = (current = new AbortController())
    state.isLoading = true
    const answer = await requestJson('/users', {
      query: {
        per_page: DIRECTORY_PAGE_SIZE,
        page: page + 1,
        user_id: readSignedInUser().id,
        role_key: listed.role_key,
        search: listed.search,
      },
      signal: request.signal,
    })
    if (request.signal.aborted) return
    state.isLoading = false

    const found = listedIn<DirectoryEntry>(answer)
    if (!found) {
      state.hasFailed ||= page === 0
      const why = answer.status && !answer.ok ? `HTTP ${answer.status}` : refusal(answer)
      toast(`Could not load directory: ${why ?? 'unknown'}`)
      return
    }
    const rows = found.items
    if (page === 0) Object.assign(state, { entries: [], hasFailed: false })
    page += 1
    received += rows.length
    // Somebody new moves the others down, so that the last of one page comes again on the next.
    const known = new Set(state.entries.map(({ id }) => id))
    state.entries.push(...rows.filter(({ id }) => !known.has(id)))
    state.hasMore = rows.length > 0 && received < Number(found.total)
  }

  function search(text: string): void {
    typed = text
    clearTimeout(timer)
    timer = setTimeout(() => void loadDirectoryPage(true), SEARCH_AFTER_MS)
  }

  function chooseRole(role_key: string): void {
    role.value = role_key
    void loadDirectoryPage(true)
  }

  /** The screen was left. */
  function stop(): void {
    clearTimeout(timer)
    current.abort()
  }

  return {
    state: readonly(state),
    role: readonly(role),
    reload: () => loadDirectoryPage(true),
    loadMore: () => (state.isLoading ? Promise.resolve() : loadDirectoryPage(false)),
    search,
    chooseRole,
    stop,
  }
}
