import { messageOf } from '@/core/errors'
import { emitPageEvent } from '@/core/pageEvents'
import { readJson, writeJson } from '@/core/storage'
import { MODEL_CATALOG, type Model } from './modelCatalogue'

export type ModelStatus = 'unknown' | 'missing' | 'queued' | 'downloading' | 'ready' | 'error' | 'evicted'

export interface ModelState {
  status: ModelStatus
  bytesSoFar: number
  bytesTotal: number
  progressPct: number
  lastAttemptAt: number
  lastError: string | null
  retryCount: number
  lastUsedAt: number
}

const KEY = 'tavrin.modelState.v1'
const NOTHING_LOADED = { bytesSoFar: 0, progressPct: 0 }

const initial = ({ sizeMb }: Model): ModelState => ({
  status: 'missing',
  ...NOTHING_LOADED,
  bytesTotal: sizeMb * 1_000_000,
  lastAttemptAt: 0,
  lastError: null,
  retryCount: 0,
  lastUsedAt: 0,
})

type Listener = (id: string, state: ModelState) => void
const listenersOf = new Map<string, Set<Listener>>()

let states: Map<string, ModelState> | undefined

/** As it was when the page closed, only that no download survives that. */
function restored(): Map<string, ModelState> {
  const stored = readJson<Record<string, Partial<ModelState>> | null>(KEY) ?? {}
  return new Map(
    [...MODEL_CATALOG.values()].map((model) => {
      const kept = Object.hasOwn(stored, model.id) ? stored[model.id] : null
      const state = { ...initial(model), ...kept }
      return [
        model.id,
        state.status === 'downloading' ? { ...state, status: 'missing', ...NOTHING_LOADED } : state,
      ]
    }),
  )
}

const all = () => (states ??= restored())

/** The state of a model in the catalogue. */
export const modelState = (id: string): Readonly<ModelState> => all().get(id)!

const persist = () => void writeJson(KEY, Object.fromEntries(all()))

export function noteUse(id: string): void {
  all().set(id, { ...modelState(id), lastUsedAt: Date.now() })
  persist()
}

export function setModelState(
  id: string,
  status: ModelStatus,
  changes: Partial<Omit<ModelState, 'status'>> = {},
): void {
  const state = { ...modelState(id), ...changes, status }
  all().set(id, state)
  persist()
  for (const listener of listenersOf.get(id) ?? []) {
    try {
      listener(id, { ...state })
    } catch (error) {
      console.debug('[modelManager] listener:', messageOf(error))
    }
  }
  const { progressPct, lastError: reason } = state
  emitPageEvent('tavrin-model-state', { id, status, progressPct, reason })
}

/** A model that nothing more comes of, for now. */
export const setMissing = (id: string, reason: string): void =>
  setModelState(id, 'missing', { ...NOTHING_LOADED, lastError: reason })

/** Follows one model until the returned function is called. */
export function subscribeModel(id: string, listener: Listener): () => void {
  if (!id || typeof listener !== 'function') return () => {}
  const listeners = listenersOf.get(id) ?? new Set()
  listenersOf.set(id, listeners.add(listener))
  return () => {
    listeners.delete(listener)
  }
}

export type ListedModel = Model & ModelState

export const listModels = (): ListedModel[] =>
  [...MODEL_CATALOG.values()].map((model) => ({ ...model, ...modelState(model.id) }))
