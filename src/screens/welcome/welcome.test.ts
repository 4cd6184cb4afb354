// @vitest-environment happy-dom
import { beforeEach, expect, it } from 'vitest'
import { readHomeSummary } from './homeSummary'
import { buildWelcomeGuides } from './welcomeGuides'
import { buildWelcomeInsights } from './welcomeInsights'
import { firstNameOf, greetingAt, roleBriefOf, roleLabelOf } from './welcomeTexts'
import { buildWelcomeTiles } from './welcomeTiles'

const idsOf = (list: readonly { id: string }[]) => list.map(({ id }) => id)
/**
 * Writes under the key that `readHomeSummary` reads, so the two strings must change together.
 */
const store = (summary: object) => localStorage.setItem('cmd_summary_v3', JSON.stringify(summary))

beforeEach(() => localStorage.clear())

// Each row holds the role, the pinned tile ids in list order, the number of other tiles and the
// guide ids. The national admin's 3 and 18 add up to the whole list of 21 tiles. A user without a
// role gets no tile, but still the one guide that needs no permission.
it.each([
  ['SCREENER', [], 2, ['g-alerts']],
  [
    'NATIONAL_ADMIN',
    ['alerts-mycases', 'admin-poes', 'admin-agg-templates'],
    18,
    ['capabilities', 'g-primary', 'g-secondary', 'g-agg', 'g-alerts', 'g-sync'],
  ],
  [
    'POE_PRIMARY',
    ['primary-capture', 'primary-records'],
    10,
    ['capabilities', 'g-primary', 'g-secondary', 'g-alerts', 'g-sync'],
  ],
  [null, [], 0, ['capabilities']],
])('leads a %s to the work of the role', (role_key, pinned, others, guides) => {
  const { primary, secondary } = buildWelcomeTiles({ role_key })
  expect([idsOf(primary), secondary.length, idsOf(buildWelcomeGuides({ role_key }))]).toEqual([
    pinned,
    others,
    guides,
  ])
})

// `ts` and `ttl` describe a summary long past its time, which must still count. 25 pending is
// above the limit of 20, hence the 'warn' tone. The critical referral stays untold, because
// critical alerts come first and only one line tells of work.
it('tells the most pressing things first, in the right number', () => {
  store({
    ts: 0,
    ttl: 1,
    d: {
      sync_health: { grand_total_unsynced: 25 },
      alerts: { open_critical: 2 },
      referral_queue: { open_critical: 1 },
    },
  })
  expect(buildWelcomeInsights({ role_key: 'POE_SECONDARY' }, readHomeSummary(), false)).toEqual([
    {
      tone: 'warn',
      text: "You are offline — capture still works; records will sync when you're back online.",
    },
    { tone: 'warn', text: '25 records pending sync — push from the Sync hub when ready.' },
    { tone: 'danger', text: '2 critical alerts open in your scope — open Active Alerts first.' },
  ])
})

// Broken JSON, a figure that is not a number and a null group all have to end in the quiet line
// instead of an error. The last row has its groups at the top level, without `d`.
it.each([
  ['not json', 'Referral queue is clear. You can review case records or alerts.'],
  [
    '{"d":{"referral_queue":{"open":"many"},"alerts":null}}',
    'Referral queue is clear. You can review case records or alerts.',
  ],
  ['{"referral_queue":{"open":1}}', '1 open referral in your queue.'],
])('reads the stored summary %s', (stored, text) => {
  localStorage.setItem('cmd_summary_v3', stored)
  const insights = buildWelcomeInsights({ role_key: 'POE_SECONDARY' }, readHomeSummary(), true)
  expect(insights.map((insight) => insight.text)).toEqual([text])
})

it('greets by name, hour and place', () => {
  // The hours 5, 12, 17 and 21 are the first of their part of the day; 4 is the last of the night.
  expect([4, 5, 12, 17, 21].map(greetingAt)).toEqual([
    'Good night',
    'Good morning',
    'Good afternoon',
    'Good evening',
    'Good night',
  ])
  expect([firstNameOf({ full_name: ' Ana Maria ' }), firstNameOf({})]).toEqual(['Ana', 'Officer'])
  // A known role is found in small letters too, while an unknown one is made readable from its own
  // key.
  expect([roleLabelOf({ role_key: 'poe_admin' }), roleLabelOf({ role_key: 'PORT_NURSE' })]).toEqual([
    'POE Administrator',
    'Port Nurse',
  ])
  expect(roleBriefOf({ role_key: 'POE_PRIMARY', poe_code: 'QL-X' }).lead).toBe(
    'Primary screening station ready · QL-X.',
  )
  // Unlike the label, the brief takes the key as it stands, so small letters count as no role.
  expect(roleBriefOf({ role_key: 'poe_admin' }).lead).toContain('Profile incomplete')
})
