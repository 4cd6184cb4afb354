import { writeFileSync } from 'node:fs'
import { afterEach, expect, it, vi } from 'vitest'
import { findAccount } from '@server/accounts'
import { prepareDemoCase } from '@server/demoCase'
import { alertsOf, storeAlert } from '@server/domain/alerts'
import { newUuid } from '@/core/ids'
import type { AlertView } from '@/db/alertTypes'
import type { CaseOutcome } from '@/records/caseFile'
import { levelRank } from '@/records/poeContact'
import { beginDay, createPhone, pause, type Day } from '@/testing/badDays'
import { passTime } from '@/testing/ownTime'
import type { AlertLifecycle } from './alertLifecycle'
import type { AlertWriteResult } from './alertWrite'

/*
 * Three officers decide on the same alerts, each on his own phone, through a day on which everything goes wrong. A seed
 * is a day. STORM_SEED=1,2,3 plays others; STORM_TRAIL=/tmp/day writes down what happened.
 */

const SEEDS = (process.env.STORM_SEED ?? '6,7').split(',').map(Number)
const OFFICERS = ['district_supervisor', 'pheoc_officer', 'national_admin'] as const
const ALERTS = 4
const FIRST_LEVEL = 'DISTRICT'
const HOURS = 1

vi.mock('@/services/callNotifier', () => ({ callNotifier: async () => {} }))
vi.mock('@/ui/toast', () => ({ tavrinToast: async () => {} }))
vi.mock('node:crypto', async (original) => ({
  ...(await original<typeof import('node:crypto')>()),
  randomUUID: () => newUuid(),
}))

const load = async () => ({
  ...(await import('./openAlert')),
  ...(await import('@/sync/alerts/alertOutbox')),
  ...(await import('@/sync/alerts/alertQueue')),
})

let day: Day
afterEach(() => day.end())

type Kind = 'close' | 'reopen' | 'escalate' | 'reassign' | 'pheic' | 'outcome'

/** What somebody decided, with the alert as he saw it. */
interface Decision {
  kind: Kind
  by: string
  alert: number
  seen: AlertView & { count: number }
  result_seen?: string | null
  /** The level, owner, category or result that he gave it. */
  to: string | number
  /** The how manieth decision on the alert it was, each time that it was carried out. */
  done: number[]
  result?: AlertWriteResult | null
}

const pick = <T>(from: readonly T[]): T => from[Math.floor(day.chance() * from.length)]!

/** Each carries its number, by which the server's side of the test knows it. */
const ACTS: Record<
  Kind,
  {
    to: readonly (string | number)[]
    act: (alert: AlertLifecycle, to: never, tag: string) => Promise<AlertWriteResult>
  }
> = {
  close: {
    to: ['RESOLVED', 'FALSE_POSITIVE', 'DECEASED'],
    act: (alert, close_category: string, close_note) => alert.close({ close_category, close_note }),
  },
  reopen: { to: [''], act: (alert, _, tag) => alert.reopen(tag) },
  escalate: {
    to: ['DISTRICT', 'PHEOC', 'NATIONAL'],
    act: (alert, to_level: string, reason) => alert.escalate({ to_level, reason }),
  },
  reassign: {
    to: [1, 2, 3],
    act: (alert, owner_user_id: number, reason) => alert.reassign({ owner_user_id, reason }),
  },
  pheic: { to: [''], act: (alert, _, tag) => alert.declarePheic(tag) },
  outcome: {
    to: ['POSITIVE', 'PENDING', 'INCONCLUSIVE'],
    act: (alert, lab_status: string, tag) =>
      alert.recordOutcome({ ...alert.outcome, lab_status, tag } as CaseOutcome),
  },
}

/** Whether a decision goes over one that stands and that its author had not seen. */
function undoes(mine: Decision, theirs: Decision): boolean {
  switch (theirs.kind) {
    case 'close':
      return !['close', 'outcome'].includes(mine.kind)
    case 'reopen':
      return mine.kind === 'close'
    case 'escalate':
      return mine.kind === 'close'
        ? levelRank(theirs.to) > levelRank(mine.seen.routed_to_level)
        : mine.kind === 'escalate' && theirs.to !== mine.to && theirs.to !== mine.seen.routed_to_level
    case 'reassign':
      return (
        mine.kind === 'reassign' && theirs.to !== mine.to && theirs.to !== mine.seen.current_owner_user_id
      )
    case 'pheic':
      return mine.kind === 'close' && !mine.seen.pheic_declared_at
    case 'outcome':
      return (
        (mine.kind === 'close' || (mine.kind === 'outcome' && mine.to !== mine.result_seen)) &&
        // Who records what he believes to be recorded changes nothing.
        ![mine.to, mine.result_seen, theirs.result_seen].includes(theirs.to as string)
      )
  }
}
/** Of two decisions on the same matter the later one stands. */
const MATTER: Record<Kind, string> = {
  close: 'status',
  reopen: 'status',
  escalate: 'level',
  pheic: 'level',
  reassign: 'owner',
  outcome: 'outcome',
}

it.each(SEEDS)(
  'lets no decision go over a later one, does none twice, and tells of each that was refused (seed %i)',
  async (seed) => {
    day = await beginDay(seed, '2026-03-02T08:00:00Z')
    const { chance, server, note } = day
    const alerts = alertsOf(server.database)
    const faults: string[] = []
    const blame = (fault: string) => {
      note(`!!! ${fault}`)
      faults.push(fault)
    }
    const decisions: Decision[] = []
    const name = (decision: Decision) =>
      `#${decisions.indexOf(decision)} ${decision.by} ${decision.kind} ${decision.to} of ${decision.alert}`

    prepareDemoCase(server.database)
    for (let count = 0; count < ALERTS; count += 1)
      storeAlert(server.database, {
        client_uuid: newUuid(),
        created_by_user_id: 1,
        secondary_screening_id: 1,
        risk_level: 'HIGH',
        routed_to_level: FIRST_LEVEL,
      })
    const ids = [...alerts.all()].map(({ id }) => id)

    /** He closes what he believes to have reopened himself, or the other way round: that step of his came to nothing. */
    const isOnOwn = ({ by, alert, kind }: Decision) =>
      ['close', 'reopen'].includes(kind) &&
      decisions.some(
        (each) =>
          each.by === by &&
          each.alert === alert &&
          each.kind === (kind === 'close' ? 'reopen' : 'close') &&
          !each.done.length,
      )
    /** How many decisions an alert has seen: the server tells it with the alert. */
    const counts = new Map<number, number>()
    /** Up to which each officer's phone has looked last. */
    const looked = new Map<string, number>()
    function judgeWrite(mine: Decision): void {
      const look = looked.get(`${mine.by} ${mine.alert}`) ?? 0
      const since = decisions
        .flatMap((each) => each.done.map((version) => ({ each, version })))
        .filter(({ each, version }) => each.alert === mine.alert && version <= look)
        .sort((one, other) => one.version - other.version)
      const standing = new Map(since.map((entry) => [MATTER[entry.each.kind], entry]))
      for (const { each, version } of standing.values())
        if (each.by !== mine.by && !isOnOwn(mine) && version > mine.seen.count && undoes(mine, each))
          blame(`${name(mine)} goes over ${name(each)}`)
    }

    let isCalm = false
    const serveFor = (by: string) => async (request: Request) => {
      const path = request.url.replace(/.*\/api/, '')
      const text = request.method === 'GET' ? '' : await request.clone().text()
      const id = Number(/^\/alerts\/(\d+)/.exec(path)?.[1])
      const answer = await server.answer(request)
      const tag = path.includes('/comments') ? null : /"#(\d+)"/.exec(text)
      note(`  ${by}: ${request.method} ${path.split('?')[0]} ${tag?.[0] ?? ''} ${answer.status}`)
      const count = counts.get(id) ?? 0
      if (path.includes('/case-file') && answer.ok) {
        looked.set(`${by} ${id}`, count)
        const file = await answer.json()
        file.data.alert.count = count
        return Response.json(file)
      }
      const decision = tag && answer.ok ? decisions[Number(tag[1])]! : null
      if (!decision) return answer
      judgeWrite(decision)
      decision.done.push(count + 1)
      counts.set(id, count + 1)
      if (decision.done.length > 1) blame(`${name(decision)} was carried out twice`)
      return answer
    }

    async function work(
      page: Awaited<ReturnType<typeof openPage>>,
      by: string,
      network: { onLine: boolean },
    ) {
      while (day.hours() < HOURS) {
        await pause(chance() * 120_000)
        if (chance() < 0.3) network.onLine = !network.onLine
        if (chance() < 0.5) void page.flushAlertOutbox()
        const alert = page.openAlert(pick(ids))
        await alert.loadCaseFile()
        // He thinks about it, and others go on.
        await pause(chance() * 60_000)
        if (alert.caseFile?.alert?.status === 'OPEN' && chance() < 0.2) await alert.acknowledge()
        const seen = alert.caseFile?.alert as Decision['seen'] | undefined
        if (!seen) continue
        const kinds: Kind[] =
          seen.status === 'CLOSED'
            ? ['reopen']
            : ['close', 'escalate', 'reassign', 'pheic', 'outcome', 'escalate']
        const kind = pick(kinds)
        const { to, act } = ACTS[kind]
        const decision: Decision = {
          kind,
          by,
          alert: alert.id,
          seen,
          result_seen: alert.outcome?.lab_status,
          to: pick(to),
          done: [],
        }
        const tag = `#${decisions.push(decision) - 1}`
        note(`${name(decision)}, seen at ${seen.count} ${seen.status} ${seen.routed_to_level}`)
        decision.result = null
        decision.result = await act(alert, decision.to as never, tag)
      }
    }

    const phones = OFFICERS.map((by, at) =>
      createPhone({ chance, isOver: () => isCalm, serve: serveFor(by), clockErrorMs: at * 3_600_000 }),
    )
    const openPage = (at: number) => phones[at]!.openPage(findAccount(server.database, OFFICERS[at]!)!, load)

    async function spendDay(by: string, at: number) {
      for (;;) {
        const page = await openPage(at)
        await page.whileOpen(() => work(page, by, phones[at]!.network))
        if (!page.isClosed()) return page
        note(`${by} has lost the page`)
      }
    }

    async function play(): Promise<void> {
      const pages = await Promise.all(OFFICERS.map(spendDay))
      note('calm')
      isCalm = true
      for (const { network } of phones) network.onLine = true
      for (const [at, page] of pages.entries()) {
        await page.whileOpen(async () => {
          for (let round = 0; round < 3; round += 1) await page.flushAlertOutbox()
          if (page.unsentAlertChanges())
            blame(`${OFFICERS[at]} still has ${page.unsentAlertChanges()} to send`)
          for (const decision of decisions.filter(({ by }) => by === OFFICERS[at])) {
            const tag = `"#${decisions.indexOf(decision)}"`
            const refusal = page.refusedWrites.value.find(({ body }) => JSON.stringify(body).includes(tag))
            judgeEnd(decision, refusal?.reason)
          }
        })
      }
    }
    /** Each was done, or its author has heard why not. */
    function judgeEnd(decision: Decision, refusal: string | undefined): void {
      const { result, done, alert, by, seen, kind, to } = decision
      const onAlert = decisions.filter((each) => each.alert === alert && each !== decision)
      const since = onAlert.filter(
        (each) => each.by !== by && each.done.some((version) => version > seen.count),
      )
      const isTold = Boolean(refusal) || Boolean(result && (!result.ok || result.alreadyClosed))
      const isSo =
        [seen.current_owner_user_id, seen.routed_to_level, decision.result_seen].includes(to as never) ||
        alerts.get(alert)!.routed_to_level === to ||
        onAlert.some((each) => each.kind === kind && each.to === to) ||
        to === FIRST_LEVEL ||
        // A PHEIC goes to the national level.
        (to === 'NATIONAL' && onAlert.some((each) => each.kind === 'pheic' && each.done.length))
      if (!done.length && !isTold && !isSo && !isOnOwn(decision))
        blame(`${name(decision)} came to nothing, and he was not told`)
      if (done.length && isTold && !since.length)
        blame(`${name(decision)} was done, and he was told: ${refusal}`)
      // What he did on top of a step of his own falls with it.
      const isOnRefused = onAlert.some((each) => each.by === by && !each.done.length)
      const reason = refusal ?? String(result?.body?.message)
      if (isTold && reason.includes('meanwhile') && !since.length && !isOnRefused)
        blame(`${name(decision)} was refused though nobody else had decided: ${reason}`)
    }
    await passTime(play())
    if (process.env.STORM_TRAIL) writeFileSync(`${process.env.STORM_TRAIL}${seed}.txt`, day.trail.join('\n'))
    expect(faults).toEqual([])
    expect(decisions.filter(({ done }) => done.length).length).toBeGreaterThan(10)
  },
  60_000,
)
