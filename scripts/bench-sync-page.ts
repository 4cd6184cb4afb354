/* Runs in the browser: the sync engine beside a bare loop of the same requests and database writes. */
import { serverBase } from '@/core/deployment'
import { dbPut, dbPutBatch } from '@/db/operations'
import type { PrimaryScreening } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { asServerCopy } from '@/db/serverCopy'
import { buildPrimaryScreeningPayload } from '@/records/primaryPayload'
import { buildScreening } from '@/records/primaryScreening'
import { flushAll, getPendingCounts } from '@/sync/engine'

/**
 * A device that has been in use for long: these records need no sending but still lie in the store
 * that the engine has to search.
 */
const SYNCHRONISED = 50_000
const WAITING = 500
const ROUNDS = 20
const ROUND_SIZE = 50

const officer = { id: 5, role_key: 'POE_PRIMARY', country_code: 'QL', poe_code: 'QL-KESTREL-001' }

const travellers = (count: number): PrimaryScreening[] =>
  Array.from({ length: count }, () =>
    buildScreening(officer, {
      direction: 'ENTRY',
      gender: 'FEMALE',
      temperature: '36.6',
      symptomsPresent: false,
      name: 'Jane Doe',
      signs: [],
    }),
  )

const store = (records: PrimaryScreening[]) => dbPutBatch(STORES.PRIMARY_SCREENINGS, records)

/**
 * An error in the work passes through and no time is returned.
 */
async function msOf(work: () => Promise<unknown>): Promise<number> {
  const begun = performance.now()
  await work()
  return performance.now() - begun
}

async function msUntilFirstRequest(work: () => Promise<unknown>): Promise<number> {
  const send = globalThis.fetch
  const begun = performance.now()
  let ms = 0
  // Stands in for the real `fetch` while the work runs. `||=` keeps the time of the first request
  // and ignores later ones, and each request is still sent on.
  globalThis.fetch = (...request) => {
    ms ||= performance.now() - begun
    return send(...request)
  }
  // The work is awaited to its end before the real `fetch` returns, so the whole backlog is sent
  // although just the start is timed. Work that sends nothing gives 0.
  await work()
  globalThis.fetch = send
  return ms
}

/**
 * Sorts in place. An even count gives the upper of the two middle values: for 20 rounds that is
 * index 10, the eleventh.
 */
const median = (figures: number[]): number => figures.sort((a, b) => a - b)[figures.length >> 1]!

async function sendBare(records: readonly PrimaryScreening[]): Promise<void> {
  // One record after another, never two at once: a write before the request, the request, and a
  // write with the answer. This is the least that sending a record costs, against which the engine
  // is compared.
  for (const record of records) {
    const sent = { ...record, record_version: 2 }
    await dbPut(STORES.PRIMARY_SCREENINGS, sent)
    const answer = await fetch(`${serverBase()}/primary-screenings`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
      body: JSON.stringify(buildPrimaryScreeningPayload(sent)),
    })
    const { data } = (await answer.json()) as { data: { id: number } }
    // The server's id is known only now, so the second write marks the record as the server's
    // copy. Without it the record would still wait, and the engine's next round would send it as
    // well.
    await dbPut(STORES.PRIMARY_SCREENINGS, asServerCopy({ ...sent, id: data.id }))
  }
}

async function measure() {
  sessionStorage.setItem('AUTH_DATA', JSON.stringify(officer))
  console.log = () => {}
  // Twenty batches of 2500, so that the 50,000 records are never built in memory together. They
  // all share the id 1.
  for (let held = 0; held < SYNCHRONISED; held += 2500)
    await store(travellers(2500).map((record) => asServerCopy({ ...record, id: 1 }) as PrimaryScreening))
  // Taken before anything is waiting and before any other count, so it shows what the first one
  // costs on a full store.
  const firstCountsMs = await msOf(getPendingCounts)

  await store(travellers(WAITING))
  const startMs = await msUntilFirstRequest(() => flushAll('bench'))

  const rates = { engine: [] as number[], bare: [] as number[] }
  // Records are made and stored before the clock starts. A round of 50 that takes 250 ms gives
  // 1000 × 50 / 250 = 200 records a second.
  const rateOf = async (send: (records: PrimaryScreening[]) => Promise<unknown>) => {
    const records = travellers(ROUND_SIZE)
    await store(records)
    return (1000 * ROUND_SIZE) / (await msOf(() => send(records)))
  }
  // Short rounds in turn: what else the machine does slows both.
  for (let round = 0; round < ROUNDS; round += 1) {
    // The engine ignores the list it is offered and finds the waiting records in the database. It
    // must leave none behind, or they would be added to its next round.
    rates.engine.push(await rateOf(() => flushAll('bench')))
    rates.bare.push(await rateOf(sendBare))
  }
  // Counted after all rounds, so that a rate reached by leaving records unsent shows up as a
  // remainder above 0.
  const counts = await getPendingCounts()
  return {
    synchronised: SYNCHRONISED,
    waiting: WAITING,
    firstCountsMs,
    startMs,
    engineRate: median(rates.engine),
    bareRate: median(rates.bare),
    leftPending: counts.reduce((sum, { pending }) => sum + pending, 0),
  }
}

export type SyncFigures = Awaited<ReturnType<typeof measure>>

// Makes the function reachable by name from outside the module.
Object.assign(globalThis, { measure })
