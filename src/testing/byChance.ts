import { expect } from 'vitest'
import { createRenderer, type App } from 'vue'
import { findAccount } from '@server/accounts'
import { beginDay, createPhone, pause, type Day } from './badDays'
import { atStandstill, passTime } from './ownTime'

/*
 * Chance plays a form: it enters, takes back, saves, goes on, reloads, and answers of the server arrive in the middle
 * of all that. Three rules hold: what was entered or taken back stays so, what is stored is what is shown, and what
 * arrives is what is stored.
 */

type Moves = Record<string, () => unknown>

export interface PlayedForm {
  /** What the officer has before him, and nobody but he may change; in the words of the stored record. */
  shown: () => object
  /** What he enters, or takes back. */
  entries: Moves
  /** Whatever else happens. What a move leaves under way goes on during the next ones. */
  others: Moves
  /** Enters what is still missing for the last save. */
  complete?: () => unknown
  /** Saves everything; ends when the answers have arrived. */
  save: () => Promise<unknown>
  /** The record on this device, where the form has one. */
  stored?: () => Promise<object | undefined>
  /** The record on the server. */
  arrived: () => Promise<object | undefined> | object | undefined
}

export interface Stage<Modules> {
  /** The application's modules, as this page has them. */
  page: Modules
  network: { onLine: boolean }
  /** The next write arrives, and nobody hears of it. */
  loseAnswer: () => void
  server: Day['server']
  chance: Day['chance']
  pick: <T>(values: readonly T[]) => T
}

export interface Play<Modules extends object> {
  /** The username of whoever is signed in. */
  officer: string
  load: () => Promise<Modules>
  begin: (stage: Stage<Modules>) => Promise<PlayedForm>
  /** How many moves, unless told otherwise 25. */
  moves?: number
}

const noElements = createRenderer<object, object>({
  createElement: () => ({}),
  createText: () => ({}),
  createComment: () => ({}),
  insert: () => {},
  remove: () => {},
  patchProp: () => {},
  setText: () => {},
  setElementText: () => {},
  parentNode: () => null,
  nextSibling: () => null,
})

/** Enters a screen that has no elements, only what its setup does; `leave` it as an officer would. */
export function enterScreen<T>(setup: () => T): T & { leave: () => void } {
  let screen: T
  const app: App<object> = noElements.createApp({
    setup() {
      screen = setup()
      return () => null
    },
  })
  app.mount({})
  return { ...screen!, leave: () => app.unmount() }
}

/** The games of a test, or those that CHANCE_SEED names: `CHANCE_SEED=7,12 npx vitest run …`. */
export const seeds = (count: number): number[] =>
  process.env.CHANCE_SEED?.split(',').map(Number) ?? Array.from({ length: count }, (_, at) => at + 1)

/** Plays one game, on a phone and against a server of its own: it goes the same way whatever was played before. */
export async function playForm<Modules extends object>(
  seed: number,
  { officer, load, begin, moves = 25 }: Play<Modules>,
): Promise<void> {
  const day = await beginDay(seed, '2026-03-02T08:00:00Z')
  const { chance, server } = day
  const pick = <T>(values: readonly T[]): T => values[Math.floor(chance() * values.length)]!
  const trail: string[] = []

  async function play({
    shown,
    entries,
    others,
    complete,
    save,
    stored,
    arrived,
  }: PlayedForm): Promise<void> {
    let entered = shown()
    const look = () => expect(shown(), `is shown after: ${trail.join(', ')}`).toEqual(entered)
    for (let count = 0; count < moves; count += 1) {
      const isEntry = chance() < 0.6
      const made = isEntry ? entries : others
      const name = pick(Object.keys(made))
      trail.push(name)
      await made[name]!()
      if (isEntry) entered = shown()
      look()
      await pause(chance() * 1500)
      look()
    }
    await complete?.()
    entered = shown()
    await save()
    look()
    if (stored) expect(await stored(), `is stored after: ${trail.join(', ')}`).toMatchObject(entered)
    expect(await arrived(), `has arrived after: ${trail.join(', ')}`).toMatchObject(entered)
  }

  async function open(): Promise<void> {
    let isLost = false
    const loseAnswer = () => void (isLost = true)
    async function serve(request: Request): Promise<Response> {
      const answer = await atStandstill(async () => server.answer(request))
      if (!isLost || request.method === 'GET') return answer
      isLost = false
      throw new TypeError('The network is gone')
    }
    const phone = createPhone({ chance, isOver: () => true, serve })
    const page = await phone.openPage(findAccount(server.database, officer)!, load)
    await page.whileOpen(async () =>
      play(await begin({ page, network: phone.network, loseAnswer, server, chance, pick })),
    )
  }
  try {
    await passTime(open())
  } finally {
    await day.end()
  }
}
