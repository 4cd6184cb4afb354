/*
 * Plays seeded games in which one phone keeps a report open while records change on it and on the
 * server. The replaced createReport writes what would be printed into `paper`, and print compares
 * that with a count taken from the phone's store and the server's database. Each game fills the
 * server first, then draws thirty moves and prints once more at the end.
 */
import { expect, it, vi } from 'vitest'
import { reactive } from 'vue'
import { findAccount } from '@server/accounts'
import { screeningsOf, storeScreening, voidScreening } from '@server/domain/screenings'
import { DAY_MS, HOUR_MS } from '@/core/durations'
import { newUuid } from '@/core/ids'
import { toRecordTime } from '@/core/recordTime'
import type { ReportHead } from '@/ui/report/reportDocument'
import { beginDay, createPhone, pause } from '@/testing/badDays'
import { enterScreen, seeds } from '@/testing/byChance'
import { passTime } from '@/testing/ownTime'

/*
 * Chance lets a report lie open for hours, while colleagues screen and void and the network comes and goes. Whatever is
 * printed then is what the screen shows, and a plain count of the records gives the same.
 */

const paper = vi.hoisted(() => ({ records: '', total: 0, remarks: '' }))
// The hooks become empty functions, so nothing here may depend on the view being entered or left.
vi.mock('@ionic/vue', () => ({ onIonViewDidEnter: () => {}, onIonViewWillLeave: () => {} }))
vi.mock('@/ui/chart/charts', () => ({ printedChart: () => null }))
// Only createReport is replaced; the other exports of the module stay real.
vi.mock('@/ui/report/reportDocument', async (original) => ({
  ...(await original<object>()),
  async createReport({ filters }: ReportHead) {
    // Remarks start empty with each report, or those of an earlier print would excuse records
    // missing from this one.
    Object.assign(paper, { records: Object.fromEntries(filters as [string, string][]).Records, remarks: '' })
    // Holds the latest section title, so that only notes under Completeness end up in the remarks.
    let heading = ''
    return {
      section: (title: string) => void (heading = title),
      kpiGrid: ([first]: { value: number }[]) => void (paper.total = first!.value),
      note: (words: string) => void (paper.remarks += heading === 'Completeness' ? words : ''),
      barList() {},
      async embedChart() {},
      async save() {},
    }
  },
}))

/**
 * Imports when called instead of at the top of the file, and merges the modules into one object.
 * Should two of them export the same name, the later one wins.
 */
const load = async () => ({
  ...(await import('@/db/operations')),
  ...(await import('@/records/primaryScreening')),
  ...(await import('./data/sources')),
  ...(await import('./data/useReportData')),
  ...(await import('./figures/screeningFigures')),
  ...(await import('./figures/useReportFigures')),
  ...(await import('./primary/printPrimaryReport')),
})

const HEALTHY = {
  direction: 'ENTRY',
  gender: 'MALE',
  temperature: '',
  symptomsPresent: false,
  name: '',
  signs: [],
} as const

it.each(seeds(4))('prints what is there, game %i', async (seed) => {
  const day = await beginDay(seed, '2026-03-02T08:00:00Z')
  const { chance, now, server, note } = day
  const { database } = server
  // Needs a chance below 1. A value listed twice is drawn twice as often, so poe_primary gets two
  // of three draws above.
  const pick = <T>(values: readonly T[]): T => values[Math.floor(chance() * values.length)]!
  const officer = findAccount(database, 'poe_admin')!

  /** Somebody else's, now and then at another port. */
  const screenElsewhere = (hoursAgo = 0) =>
    storeScreening(database, {
      client_uuid: newUuid(),
      captured_by_user_id: findAccount(database, pick(['poe_primary', 'poe_primary', 'screener']))!.id,
      captured_at: toRecordTime(new Date(now() - hoursAgo * HOUR_MS)),
      gender: 'MALE',
      symptoms_present: 0,
    })
  // One screening every four hours from 32 days ago up to four hours ago, 192 in all. They reach
  // past the limits of 7 and 30 days, so those periods have something to leave out.
  for (let hoursAgo = 32 * 24; hoursAgo > 0; hoursAgo -= 4) screenElsewhere(hoursAgo)

  async function play(): Promise<void> {
    // Kept in a variable because a move below changes it while the stub stays in place.
    const sight = { visibilityState: 'visible' }
    vi.stubGlobal('document', sight)
    const { network, openPage } = createPhone({
      chance,
      isOver: () => true,
      serve: (request) => server.answer(request),
    })
    const page = await openPage(officer, load)
    const filters = reactive({ period: '30d', poe: '', direction: '', symptoms: '', gender: '' })

    function openReport() {
      const list = page.scopedList(page.SCREENINGS)
      const report = page.useReportData([list], { logName: '[T]', period: () => filters.period })
      // False until the report is ready, which holds back the first count. After that a new array
      // each time makes every change of rows, day or filters start a count; spreading the filters
      // reads each one, so each is followed.
      const figures = page.useFigures(
        () => report.ready.value && [report.today.value, list.rows.value, { ...filters }],
        (countAll) => countAll(list.rows.value, page.countScreenings({ ...filters })),
      )
      return { list, report, figures }
    }

    await page.whileOpen(async () => {
      const { list, report, figures, leave } = enterScreen(openReport)

      async function print(): Promise<void> {
        // Who is screened while the server is being asked may be missing.
        await pause(5000)
        // Rows first, figures second: the figures are made from the rows, so in the other order
        // they could settle before the last rows arrive.
        await report.whenWhole()
        await figures.settled()
        const ofPeriod = page.screeningTest({ period: filters.period, poe: '' })
        const loaded = {
          count: list.rows.value.filter(ofPeriod).length,
          remarks: report.missing.value.remarks,
        }
        await page.printPrimaryReport(figures.value!, { ...filters }, loaded, { hours() {}, days() {} })
        // Includes what was screened on this phone and may not have reached the server yet.
        const held = await page.dbGetAll('primary_screenings')
        // What the paper says that it lacks, it need not count.
        const there = paper.remarks ? [] : screeningsOf(database).all()
        // Keyed by id, so a record that is both on the phone and on the server counts once, in the
        // server's version.
        const known = new Map([...held, ...there].map((each) => [each.client_uuid, each]))
        // parseInt reads "30d" as 30. The times are compared as text, which needs both to be
        // written in the same form.
        const since = toRecordTime(new Date(now() - parseInt(filters.period) * DAY_MS))
        const count = [...known.values()].filter(
          ({ poe_code, captured_at }) => poe_code === officer.poe_code && captured_at! >= since,
        ).length
        // Shows the moves so far when it fails, which tells how the game got there.
        expect([paper.total, paper.records], day.trail.join('\n')).toEqual([count, `${count} of ${count}`])
      }

      // The keys are drawn by position and noted in the trail. Adding or reordering moves changes
      // what a given seed plays.
      const moves: Record<string, () => unknown> = {
        print,
        'screens here': () => page.captureScreening(officer, HEALTHY),
        'colleagues screen': () => screenElsewhere(),
        'a colleague voids': () =>
          voidScreening(database, pick([...screeningsOf(database).all()]), 'Entered by mistake'),
        async 'is put away'() {
          sight.visibilityState = 'hidden'
          // Stays hidden for up to twelve hours, so a game can run past midnight.
          await pause(chance() * 12 * HOUR_MS)
          sight.visibilityState = 'visible'
        },
        'loses or finds the network': () => void (network.onLine = !network.onLine),
        'another period': () => void (filters.period = pick(['7d', '30d', '90d'])),
      }
      for (let count = 0; count < 30; count += 1) {
        const name = pick(Object.keys(moves))
        note(name)
        await moves[name]!()
        await pause(chance() * 2000)
      }
      // Makes sure that even a game that never drew print checks its paper.
      await print()
      leave()
    })
  }
  // Ends the day and removes the stubbed document even after a failure, so that the next seed does
  // not inherit them.
  try {
    await passTime(play())
  } finally {
    await day.end()
    vi.unstubAllGlobals()
  }
})
