/*
 * Turns the recorded vital signs into explanatory sentences for the report. Each sign has an
 * ordered table of tests and texts; the first test that passes supplies the sentence, and the
 * measured value is put in. Signs are handled independently and joined in a fixed order.
 * Temperature yields exactly one line, even when missing, while the other signs may yield none.
 */
import type { ClinicalReportContext } from './clinicalReportTypes'

type Vitals = NonNullable<ClinicalReportContext['vitals']>

/** The first row that applies speaks for the vital sign; `<v>` stands for the value. */
type Readings = readonly (readonly [applies: (value: number) => boolean, line: string])[]

/**
 * Includes the limit itself, whereas the two tests below exclude it. A pulse of exactly 100 is
 * therefore not tachycardia, but a respiratory rate of exactly 25 is elevated.
 */
const from = (limit: number) => (value: number) => value >= limit
const above = (limit: number) => (value: number) => value > limit
const below = (limit: number) => (value: number) => value < limit
/**
 * Closes a table with a row for all remaining values. It must stand last, since rows after it
 * could not be reached; a table without it stays silent on ordinary values.
 */
const always = () => true

/**
 * Fever limits run from high to low, because 41 also passes the test for 37.5 and would otherwise
 * get the mildest text. Readings from 35 up to, but not including, 37.5 reach the closing row.
 */
const TEMPERATURE: Readings = [
  [
    from(40.5),
    'Temperature <v>°C — extreme hyperpyrexia. This is a medical emergency threshold. Bacterial sepsis, severe malaria and heat stroke are the leading differentials. Start evaporative cooling at once.',
  ],
  [
    from(39.5),
    'Temperature <v>°C — significant hyperpyrexia. The standard infectious-disease textbook gives temperatures above 39.5°C a positive likelihood ratio (LR+) above 4.0 for bacteraemia. Several IHR-priority pathogens (Ebola, Lassa, Marburg, meningococcal disease) produce fever in this range.',
  ],
  [
    from(38.5),
    'Temperature <v>°C — meets WHO febrile illness threshold. This is the standard cut-off of the febrile-syndrome case definitions in the WHO AFRO IDSR guidelines.',
  ],
  [
    from(37.5),
    'Temperature <v>°C — low-grade fever. Below the IHR alert threshold, but relevant in early viral illness or when the traveller has taken a fever-lowering medicine.',
  ],
  [
    below(35),
    'Temperature <v>°C — HYPOTHERMIA. Paradoxical after tropical travel: it may mean septic shock, severe malaria with circulatory compromise, or a measurement artefact. Verify with a second reading.',
  ],
  [
    always,
    'Temperature <v>°C — within normal range. Absence of fever lowers the probability of acute viral haemorrhagic fever and of most bacterial sepsis. It excludes neither early incubation, nor recent use of antipyretics, nor diseases that run without fever.',
  ],
]

/**
 * Limits rise from row to row, so the worst reading is caught first: 87 is critical, 88 and 89 are
 * severe, 90 to 93 moderate, and 94 or more acceptable.
 */
const OXYGEN_SATURATION: Readings = [
  [
    below(88),
    "SpO₂ <v>% — CRITICAL HYPOXIA. WHO's threshold for severe respiratory compromise is below 90%. At <v>%, supplemental oxygen is immediately lifesaving. This reading alone meets the SARI emergency criteria.",
  ],
  [
    below(90),
    'SpO₂ <v>% — severe hypoxia below WHO emergency threshold of 90%. Give oxygen at once. This reading elevates the SARI pathway whatever the other findings.',
  ],
  [
    below(94),
    'SpO₂ <v>% — moderate hypoxia. Readings of 90 to 94% warrant close monitoring, and low-flow oxygen if available.',
  ],
  [
    always,
    'SpO₂ <v>% — within acceptable range. Severe respiratory disease is less likely; early or upper-respiratory illness is still possible.',
  ],
]

/**
 * Has no closing row: a pulse from 50 to 100, both included, adds nothing to the report.
 */
const PULSE: Readings = [
  [
    above(150),
    'Pulse <v> bpm — severe tachycardia. At this rate cardiac output begins to fall. Suspect shock from sepsis, haemorrhage or severe dehydration: immediate IV access and fluid assessment.',
  ],
  [
    above(120),
    'Pulse <v> bpm — significant tachycardia consistent with early sepsis, dehydration, or high fever response. Correlate with temperature and blood pressure for signs of shock.',
  ],
  [
    above(100),
    'Pulse <v> bpm — mild tachycardia, commonly seen with fever (heart rate rises ~10 bpm per °C of fever). Without other signs of shock it may be a physiological response.',
  ],
  [
    below(50),
    "Pulse <v> bpm — bradycardia. In typhoid this is Faget's sign: a relatively slow pulse despite high fever. Also seen in recovery from dengue. Verify the cardiac history.",
  ],
]

/**
 * Rates from 10 up to, but not including, 25 match no row and produce no line.
 */
const RESPIRATORY_RATE: Readings = [
  [
    from(30),
    'Respiratory rate <v>/min — meets WHO emergency threshold (≥30 = severe respiratory distress). Activates the SARI protocol. Together with the oxygen saturation it guides triage to EMERGENCY per WHO IMCI.',
  ],
  [
    from(25),
    'Respiratory rate <v>/min — elevated. For adults, WHO IMCI takes 20 per minute as a concern and 30 as an emergency. At <v>/min, an URGENT triage review is needed.',
  ],
  [
    below(10),
    'Respiratory rate <v>/min — critically reduced. Verify the measurement: this suggests depression of the central nervous system or a measurement error.',
  ],
]

/**
 * Pressures from 90 to 180, both included, produce no line. The row for 80 must precede the one
 * for 90, or severe hypotension would get the milder text.
 */
const SYSTOLIC_PRESSURE: Readings = [
  [
    below(80),
    'BP <v> mmHg systolic — SEVERE HYPOTENSION. Meets shock criteria: immediate IV access and fluid resuscitation. In viral haemorrhagic fever or severe sepsis more than 50% of patients die within 24 hours without intervention.',
  ],
  [
    below(90),
    'BP <v> mmHg systolic — hypotension meeting WHO shock threshold. Septic shock, haemorrhagic fever with vascular leak and severe dehydration from cholera are the main differentials.',
  ],
  [
    above(180),
    'BP <v> mmHg systolic — hypertensive urgency. Pre-existing hypertension is likely. Severe pain from an infection (peritonitis, meningitis) can also raise the pressure.',
  ],
]

/**
 * Returns one line or an empty list, so that callers can spread the result. Only null and
 * undefined count as missing; a reading of 0 is still tested against the table. All placeholders
 * are replaced because some texts quote the value twice.
 */
function interpret(value: number | null | undefined, readings: Readings, shown = String(value)): string[] {
  const reading = value == null ? undefined : readings.find(([applies]) => applies(value))
  return reading ? [reading[1].replaceAll('<v>', shown)] : []
}

function temperatureLine(value: number | null | undefined): string[] {
  // Unlike the other signs, a missing temperature is reported, as the gap itself matters to the
  // reader.
  if (value == null)
    return [
      'Temperature not recorded. A reading is strongly recommended: without it the engine cannot compute the onset modifiers that depend on temperature.',
    ]
  // Rounding affects only the printed figure; the table is searched with the raw value. A reading
  // of 38.46 prints as 38.5 yet is described as low-grade fever, because it lies below the 38.5
  // limit.
  const shown = (Math.round(value * 10) / 10).toFixed(1)
  return interpret(value, TEMPERATURE, shown)
}

export const interpretVitalSigns = (vitals: Vitals): string[] => [
  ...temperatureLine(vitals.temperature_c),
  ...interpret(vitals.oxygen_saturation, OXYGEN_SATURATION),
  ...interpret(vitals.pulse_rate, PULSE),
  ...interpret(vitals.respiratory_rate, RESPIRATORY_RATE),
  ...interpret(vitals.bp_systolic, SYSTOLIC_PRESSURE),
]
