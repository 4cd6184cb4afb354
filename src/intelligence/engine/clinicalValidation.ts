/*
 * Turns vital signs and the ids of present symptoms into alerts, flags, warnings and one triage
 * decision. Two tables hold the rules: a vital yields at most the first row it matches, while
 * symptoms yield each row that applies. Both kinds of row share the same optional outcomes, so
 * validateClinicalData gathers them in one list and derives flags, warnings and triage from that.
 * Disease scores play no part here.
 */
import { hasAny, listOf } from './lib'
import type { ClinicalValidation, EngineVitals, VitalAlert, VitalKey } from './engineTypes'

/** Vital signs and symptoms that need help at once, whatever the disease. */

interface Finding {
  /**
   * Ends up in critical_flags. A row without a flag can still warn or ask for triage, as the one
   * for seizures does.
   */
  flag?: string
  warning?: string
  triage?: true
}

/**
 * The level does not imply the other outcomes; each has to be set in the row. A systolic pressure
 * of 185 gives a HIGH alert and nothing more, whereas 85 gives a HIGH alert and the warning
 * 'Hypotension'.
 */
interface VitalRow extends Finding {
  when: (value: number) => boolean
  level: VitalAlert['level']
  /** `<v>` stands for the value. */
  msg: string
}

/**
 * The limit itself is excluded by below and above but included by from: a pulse of 120 is still
 * MILD and 121 is HIGH, while a respiratory rate of exactly 30 is already CRITICAL. NaN fails each
 * of these comparisons and so raises no alert.
 */
const below = (limit: number) => (value: number) => value < limit
const above = (limit: number) => (value: number) => value > limit
const from = (limit: number) => (value: number) => value >= limit

/** For each vital the first row that applies. */
const VITAL_ROWS: readonly { key: VitalKey; field: keyof EngineVitals; rows: readonly VitalRow[] }[] = [
  {
    key: 'temperature',
    field: 'temperature_c',
    rows: [
      {
        when: below(35),
        level: 'CRITICAL',
        msg: 'Hypothermia (<35°C) — verify reading and warm patient.',
        flag: 'HYPOTHERMIA',
        triage: true,
      },
      {
        when: below(36),
        level: 'WARNING',
        msg: 'Low temperature (35–35.9°C) — possible mild hypothermia.',
      },
      {
        when: from(40.5),
        level: 'CRITICAL',
        msg: 'Extreme hyperpyrexia ≥40.5°C — immediate cooling and EMERGENCY triage.',
        flag: 'EXTREME_FEVER',
        triage: true,
      },
      {
        when: from(39.5),
        level: 'HIGH',
        msg: 'High fever ≥39.5°C — antipyretic, IV access, urgent assessment.',
        warning: 'High fever ≥39.5°C',
      },
      {
        when: from(38.5),
        level: 'ELEVATED',
        msg: 'Fever ≥38.5°C — meets WHO febrile illness threshold.',
      },
      { when: from(37.5), level: 'MILD', msg: 'Low-grade fever 37.5–38.4°C — document carefully.' },
    ],
  },
  {
    key: 'pulse',
    field: 'pulse_rate',
    rows: [
      {
        when: below(35),
        level: 'CRITICAL',
        msg: 'Severe bradycardia (<35 bpm) — cardiac emergency.',
        flag: 'SEVERE_BRADYCARDIA',
        triage: true,
      },
      {
        when: below(50),
        level: 'HIGH',
        msg: 'Bradycardia (35–49 bpm) — assess for cardiac or drug cause.',
      },
      {
        when: above(160),
        level: 'CRITICAL',
        msg: 'Severe tachycardia (>160 bpm) — shock, sepsis, or arrhythmia.',
        flag: 'SEVERE_TACHYCARDIA',
        triage: true,
      },
      {
        when: above(120),
        level: 'HIGH',
        msg: 'Significant tachycardia (>120 bpm) — assess hydration and sepsis.',
        warning: 'Significant tachycardia >120 bpm',
      },
      { when: above(100), level: 'MILD', msg: 'Mild tachycardia (100–120 bpm) — monitor.' },
    ],
  },
  {
    key: 'respiratory',
    field: 'respiratory_rate',
    rows: [
      {
        when: below(8),
        level: 'CRITICAL',
        msg: 'Respiratory rate <8 — respiratory failure imminent.',
        flag: 'RESP_FAILURE',
        triage: true,
      },
      {
        when: from(30),
        level: 'CRITICAL',
        msg: 'Respiratory rate ≥30 — meets WHO EMERGENCY threshold. Oxygen immediately.',
        flag: 'RESP_DISTRESS',
        triage: true,
      },
      {
        when: from(25),
        level: 'HIGH',
        msg: 'Respiratory rate 25–29 — significant distress. URGENT assessment.',
        warning: 'High respiratory rate',
      },
      { when: from(20), level: 'MILD', msg: 'Respiratory rate 20–24 — mildly elevated. Monitor.' },
    ],
  },
  {
    key: 'spo2',
    field: 'oxygen_saturation',
    rows: [
      {
        when: below(90),
        level: 'CRITICAL',
        msg: 'SpO₂ <v>% — CRITICAL HYPOXIA. WHO emergency threshold is SpO₂ <90%. Supplemental oxygen immediately. EMERGENCY referral.',
        flag: 'CRITICAL_HYPOXIA',
        triage: true,
      },
      {
        when: below(94),
        level: 'HIGH',
        msg: 'SpO₂ <v>% — low. WHO supplemental oxygen recommended. Urgent reassessment.',
        warning: 'Hypoxia SpO2 <94%',
      },
      { when: below(96), level: 'MILD', msg: 'SpO₂ <v>% — borderline. Monitor closely.' },
    ],
  },
  {
    key: 'bp',
    field: 'bp_systolic',
    rows: [
      {
        when: below(70),
        level: 'CRITICAL',
        msg: 'BP <70 mmHg — severe shock. IV access + fluids IMMEDIATELY.',
        flag: 'SHOCK',
        triage: true,
      },
      {
        when: below(90),
        level: 'HIGH',
        msg: 'Hypotension <90 mmHg systolic — possible septic/hypovolemic shock.',
        warning: 'Hypotension',
      },
      {
        when: above(180),
        level: 'HIGH',
        msg: 'Hypertensive urgency >180 mmHg — assess for hypertensive emergency.',
      },
    ],
  },
]

/**
 * One present id out of a row's list is enough. Bleeding and acute flaccid paralysis add a flag
 * and a warning but do not ask for triage by themselves.
 */
const SYMPTOM_ROWS: readonly (Finding & { any: readonly string[] })[] = [
  {
    any: ['bleeding', 'bleeding_gums_or_nose'],
    warning: 'Hemorrhagic manifestations — VHF isolation protocol required immediately.',
    flag: 'HEMORRHAGE_PRESENT',
  },
  {
    any: ['altered_consciousness'],
    warning: 'Altered consciousness — neurological emergency assessment required.',
    flag: 'NEURO_EMERGENCY',
    triage: true,
  },
  {
    any: ['seizures'],
    warning: 'Active or recent seizures — emergency assessment required.',
    triage: true,
  },
  {
    any: ['hydrophobia'],
    warning: 'RABIES: Hydrophobia is pathognomonic — palliative care only. Notify IHR.',
    flag: 'RABIES_PATHOGNOMONIC',
    triage: true,
  },
  {
    any: ['paralysis_acute_flaccid'],
    warning:
      'Acute Flaccid Paralysis detected — AFP surveillance protocol required. Polio exclusion mandatory.',
    flag: 'AFP_DETECTED',
  },
]

export function validateClinicalData(
  present?: readonly string[],
  vitals: EngineVitals = {},
): ClinicalValidation {
  const alerts: ClinicalValidation['vital_alerts'] = {}
  const findings: Finding[] = []
  for (const { key, field, rows } of VITAL_ROWS) {
    const given = vitals[field]
    // The loose comparison skips null as well as undefined. Without it Number(null) would be 0,
    // and a pulse that nobody measured would count as severe bradycardia.
    if (given == null) continue
    const value = Number(given)
    // The order of the rows decides: low limits rise and high limits fall, so the most severe
    // match is met first. A temperature of 34.5 also satisfies below(36), and 41 also satisfies
    // from(39.5), yet both stop at their CRITICAL row.
    const row = rows.find(({ when }) => when(value))
    // A reading that meets no row leaves no key in vital_alerts, just like one that was not taken.
    if (!row) continue
    alerts[key] = { level: row.level, msg: row.msg.replace('<v>', String(value)) }
    findings.push(row)
  }
  // Symptoms follow the vitals, which fixes the order of flags and warnings in the answer. Several
  // rows may apply at once, hence filter here and find above.
  findings.push(...SYMPTOM_ROWS.filter(({ any }) => hasAny(listOf(present), any)))
  // An outcome that a row does not set becomes an empty array, which flatMap drops, so the lists
  // hold no undefined entries.
  return {
    vital_alerts: alerts,
    critical_flags: findings.flatMap(({ flag }) => flag ?? []),
    clinical_warnings: findings.flatMap(({ warning }) => warning ?? []),
    needs_emergency_triage: findings.some(({ triage }) => triage),
  }
}
