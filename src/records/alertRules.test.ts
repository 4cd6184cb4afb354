/*
 * Tables of alerts with the tier, Annex 2 answers, 7-1-7 score, escalation advice and roles
 * expected of them. A row names just the fields that matter to it, and alertOf fills in an open
 * HIGH alert routed to the district. Ages are counted back from NOW, at which the clock stands
 * still, so a row's hours come out the same on each run.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AlertView } from '@/db/alertTypes'
import {
  alertScopeOf,
  classifyIhrTier,
  escalationAdvice,
  evaluateAnnex2,
  roleMayActOnAlert,
} from './alertRules'
import { aggregate717, scoreAlert717 } from './alertTimeliness'

/**
 * The times that ago makes from this carry no zone and lose their fractions of a second, so the
 * expected hours hold as long as the parser reads such times as UTC.
 */
const NOW = Date.parse('2026-03-10T12:00:00Z')
/** The record time so many hours ago. */
const ago = (hours: number) => new Date(NOW - hours * 3_600_000).toISOString().slice(0, 19).replace('T', ' ')
const alertOf = (fields: Partial<AlertView>): AlertView => ({
  id: 1,
  status: 'OPEN',
  risk_level: 'HIGH',
  routed_to_level: 'DISTRICT',
  ...fields,
})

// The scoring reads Date.now() itself, so the clock must be set before a test's body runs.
beforeEach(() => void vi.useFakeTimers({ now: NOW }))
afterEach(() => void vi.useRealTimers())

// A hyphen is no word character, so the SARS entry of Tier 1 matches in "SARS-CoV-2"; an
// underscore is one, so "SARS_COV_2" passes on to Tier 2 and "VHF_HIGH_CONFIDENCE" finds nothing.
// "Bacterial meningitis / Cholera" gives the meningitis entry although Cholera stands earlier in
// the list, because the first suspect is searched by itself before the whole text.
it.each<[string, Partial<AlertView>, number | null, string | null]>([
  [
    'the stored tier, named by the text',
    { ihr_tier: 'TIER_1_ALWAYS_NOTIFIABLE', alert_title: 'SARS' },
    1,
    'SARS',
  ],
  ['the stored tier, unnamed', { ihr_tier: 'TIER_1_ALWAYS_NOTIFIABLE', alert_title: 'Cholera' }, 1, 'Tier 1'],
  [
    'the stored tier before the text',
    { ihr_tier: 'TIER_2_ANNEX2', alert_details: 'smallpox' },
    2,
    'Tier 2 event',
  ],
  ['no tier in small letters', { ihr_tier: 'tier_1' }, null, null],
  ['a hyphen ends a word', { alert_title: 'SARS-CoV-2' }, 1, 'SARS'],
  ['an underscore does not', { alert_code: 'SARS_COV_2' }, 2, 'SARS-CoV-2 / COVID-19'],
  ['a code that goes on', { alert_code: 'VHF_HIGH_CONFIDENCE' }, null, null],
  ['a novel strain', { alert_title: 'H5N1 in a traveller' }, 1, 'Novel influenza A subtype'],
  [
    'the first suspect before the others of the title',
    {
      alert_title: 'Suspected Viral Haemorrhagic Fever (VHF) / Yellow Fever (VHF-family) / Smallpox',
      top_suspected_disease: {
        disease_code: 'ebola_virus_disease',
        disease_name: 'Viral Haemorrhagic Fever (VHF)',
      },
    },
    2,
    'Viral haemorrhagic fever (Ebola / Marburg / Lassa / CCHF)',
  ],
  [
    'the first of a title',
    { alert_title: 'Suspected Bacterial meningitis / Cholera' },
    2,
    'Meningococcal disease',
  ],
  ['the others where the first has no tier', { alert_title: 'Suspected Measles / Smallpox' }, 1, 'Smallpox'],
  ['the suspected disease', { top_suspected_disease: { disease_name: 'Yellow fever' } }, 2, 'Yellow fever'],
])('classifies by %s', (_, fields, tier, name) => {
  expect(classifyIhrTier(alertOf(fields))).toMatchObject({ tier, name })
})

// The answers stand in the order serious, unusual, spread, trade. The syndrome VHF counts twice:
// it is serious in itself, and it makes the alert Tier 2, which at the default HIGH risk also
// answers the trade question.
it.each<[Partial<AlertView>, boolean[]]>([
  [{ risk_level: 'CRITICAL' }, [true, false, true, false]],
  [{ ihr_tier: 'TIER_1' }, [true, true, true, true]],
  [{ syndrome: 'ILI' }, [false, false, true, false]],
  [{ syndrome: 'VHF' }, [true, false, true, true]],
  [{ generated_from: 'OFFICER', routed_to_level: 'NATIONAL' }, [false, true, true, true]],
])('answers the four criteria for %o', (fields, answers) => {
  const { details, yes, meetsThreshold } = evaluateAnnex2(alertOf(fields))
  expect(details.map((criterion) => criterion.yes)).toEqual(answers)
  expect(meetsThreshold).toBe(yes >= 2)
})

// Seventeen and 20 hours lie on either side of the 18 from which an open alert is at risk. In the
// row closed late, the stored 150 hours keep detection within its 168 although the alert is 171
// hours old, so the response of 170 hours is the first phase to fail. Without a creation time
// detection counts as missed.
it.each<[string, Partial<AlertView>, string, string | null]>([
  ['open for 17 hours', { created_at: ago(17) }, 'ON_TARGET', null],
  ['open for 20 hours', { created_at: ago(20) }, 'AT_RISK', null],
  ['open for 30 hours', { created_at: ago(30) }, 'BREACH', 'NOTIFY'],
  [
    'acknowledged in exactly a day',
    { status: 'ACKNOWLEDGED', created_at: ago(40), acknowledged_at: ago(16) },
    'ON_TARGET',
    null,
  ],
  ['acknowledged a second late', { created_at: ago(40), acknowledged_at: ago(15.9997) }, 'BREACH', 'NOTIFY'],
  [
    'closed late',
    {
      created_at: ago(171),
      acknowledged_at: ago(170),
      closed_at: ago(1),
      hours_since_creation: 150,
      status: 'CLOSED',
    },
    'BREACH',
    'RESPOND',
  ],
  ['of unknown age', {}, 'BREACH', 'DETECT'],
  ['written by this device', { created_at: new Date(NOW - 20 * 3_600_000).toISOString() }, 'AT_RISK', null],
])('scores an alert %s', (_, fields, overall, bottleneck) => {
  expect(scoreAlert717(alertOf(fields))).toMatchObject({ overall, bottleneck })
})

it('measures many alerts by those that have both times', () => {
  const taken = (created: number, acknowledged: number) =>
    alertOf({ status: 'ACKNOWLEDGED', created_at: ago(created), acknowledged_at: ago(acknowledged) })
  // Acknowledged after 5, 20 and 100 hours: two of three are within 24, which rounds to 67
  // percent.
  const found = aggregate717([
    taken(10, 5),
    taken(30, 10),
    taken(200, 100),
    alertOf({ created_at: ago(2), syndrome: 'VHF' }),
  ])
  // The alert of 200 hours ago misses both detection and notification but is counted once, under
  // DETECT, the first phase that fails. It is also the overdue one, since an acknowledged alert
  // still awaits its closing. With nothing closed the response rate is null, not 0.
  expect(found).toMatchObject({
    counts: { total: 4, open: 1, acked: 3, closed: 0 },
    notify: { on_target: 2, breach: 1, pending: 1, rate_pct: 67 },
    respond: { on_target: 0, rate_pct: null, open_overdue: 1 },
    ihr: { tier1: 0, tier2: 1, annex2_threshold_hits: 1 },
    breaches: { total: 1, by_phase: { DETECT: 1, NOTIFY: 0, RESPOND: 0 } },
  })
})

// The second and third rows differ in risk alone: acknowledging leads to closing at HIGH, but a
// CRITICAL alert still goes up.
it.each<[Partial<AlertView>, string | null, number | null]>([
  [{}, 'PHEOC', 4],
  [{ status: 'ACKNOWLEDGED' }, 'CLOSE', 24],
  [{ status: 'ACKNOWLEDGED', risk_level: 'CRITICAL' }, 'PHEOC', 2],
  [{ routed_to_level: 'PHEOC', risk_level: 'CRITICAL' }, 'NATIONAL', 2],
  [{ routed_to_level: 'NATIONAL' }, 'WHO', 24],
  [{ status: 'CLOSED' }, null, null],
])('advises on %o', (fields, target, within_hrs) => {
  expect(escalationAdvice(alertOf(fields))).toMatchObject({ target, within_hrs })
})

it('knows who reads and who answers for an alert', () => {
  expect(alertScopeOf({ role_key: 'SCREENER', poe_code: 'QL-1' })).toMatchObject({
    kind: 'POE',
    code: 'QL-1',
  })
  expect(alertScopeOf({ role_key: 'VISITOR' })).toMatchObject({ kind: 'UNKNOWN', label: 'Limited scope' })
  // An undefined level overwrites the DISTRICT that alertOf fills in, so the last case below has
  // no level at all and even the national role is refused.
  const may = (role_key: string, routed_to_level?: string) =>
    roleMayActOnAlert({ role_key }, alertOf({ routed_to_level }))
  expect([
    may('DISTRICT_SUPERVISOR', 'DISTRICT'),
    may('DISTRICT_SUPERVISOR', 'PHEOC'),
    may('NATIONAL_ADMIN', 'NATIONAL'),
    may('NATIONAL_ADMIN', undefined),
  ]).toEqual([true, false, true, false])
})
