/*
 * Joins two data files, one with the scoring rows and one with the long texts, into the complete
 * records that the engine scores. Rows and texts meet by record id, and the row's category decides
 * whether a disease or an event is built. Defaults left out of the stored rows are filled in here,
 * so readers of the finished records find the maps and the list of hard-fail signs present.
 * Everything runs once on import, and a record without texts stops the import with an error.
 */
import diseaseRows from './diseases.data.json'
import diseaseTexts from './texts/disease-texts.data.json'
import type { DiseaseRecord, EventRecord, Gates } from './knowledgeTypes'

/**
 * Fields that come from the text file. They are taken out of the row type, so reading one from a
 * row by mistake fails to compile.
 */
type TextField =
  | 'case_definition'
  | 'alert_threshold'
  | 'epidemic_threshold'
  | 'incubation_period_days'
  | 'key_distinguishers'
  | 'recommended_tests'
  | 'immediate_actions'
  | 'who_basis'
/**
 * Fields that a row may leave out when empty; diseaseRecord turns each missing one into an empty
 * map.
 */
type MapField =
  | 'absent_hallmark_penalties'
  | 'exposure_weights'
  | 'negative_weights'
  | 'vaccination_modifiers'
  | 'onset_modifiers'

/** A stored row leaves out empty maps and lists, and the category that most records share. */
type DiseaseRow = Omit<DiseaseRecord, TextField | MapField | 'category' | 'gates' | 'incubation_days'> &
  Partial<Pick<DiseaseRecord, MapField>> & {
    /**
     * Typed as absent so that the compiler can tell the two kinds of row apart: once "event" is
     * ruled out, the row must be a DiseaseRow.
     */
    readonly category?: undefined
    /**
     * Makes hard_fail_if_absent the one gate field that a row may omit.
     */
    readonly gates: Omit<Gates, 'hard_fail_if_absent'> & Partial<Gates>
    /**
     * Stored as a pair to keep the rows short, with the lower bound first. Swapped numbers would
     * pass the compiler and give a window that no day fits.
     */
    readonly incubation_days: readonly [min: number, max: number] | null
  }
type EventRow = Omit<EventRecord, TextField>

/**
 * The typical incubation is prose, so it is stored with the texts and joined to the two numbers
 * later.
 */
type DiseaseText = Pick<DiseaseRecord, TextField> & { readonly typical: string | null }
/**
 * Extract keeps just those text fields that an event record has at all.
 */
type EventText = Pick<EventRecord, Extract<TextField, keyof EventRecord>>

/**
 * Going through unknown switches the compiler's comparison with the JSON off, so a misspelt field
 * in the data is not reported here.
 */
const rows = diseaseRows as unknown as readonly (DiseaseRow | EventRow)[]
/**
 * Each entry is typed as having the texts of both kinds, which lets one lookup serve both
 * builders. An event builder therefore must not read a disease-only text: the compiler wouldn't
 * object.
 */
const texts = diseaseTexts as unknown as Readonly<Record<string, DiseaseText & EventText>>

/**
 * Fails loudly, because a record without its case definition and actions would otherwise reach the
 * officer with gaps.
 */
function textOf(id: string): DiseaseText & EventText {
  const text = texts[id]
  if (!text) throw new Error(`No texts for the disease record "${id}"`)
  return text
}

/**
 * Every field is copied by name instead of spreading the row, so a new field in the data has no
 * effect until it is added here. A pair [2, 21] becomes min 2 and max 21; a null incubation stays
 * null, and incubationFits then answers null instead of false.
 */
function diseaseRecord(row: DiseaseRow): DiseaseRecord {
  const text = textOf(row.id)
  return {
    id: row.id,
    name: row.name,
    priority_tier: row.priority_tier,
    category: 'disease',
    idsr_category: row.idsr_category,
    idsr_source_ref: row.idsr_source_ref,
    case_definition: text.case_definition,
    alert_threshold: text.alert_threshold,
    epidemic_threshold: text.epidemic_threshold,
    incubation_period_days: text.incubation_period_days,
    who_category: row.who_category,
    severity: row.severity,
    case_fatality_rate_pct: row.case_fatality_rate_pct,
    syndromes: row.syndromes,
    incubation_days: row.incubation_days && {
      min: row.incubation_days[0],
      max: row.incubation_days[1],
      typical: text.typical ?? '',
    },
    gates: { ...row.gates, hard_fail_if_absent: row.gates.hard_fail_if_absent ?? [] },
    hallmarks: row.hallmarks,
    key_distinguishers: text.key_distinguishers,
    symptom_weights: row.symptom_weights,
    absent_hallmark_penalties: row.absent_hallmark_penalties ?? {},
    exposure_weights: row.exposure_weights ?? {},
    negative_weights: row.negative_weights ?? {},
    outbreak_bonus: row.outbreak_bonus,
    alert_level_if_top_ranked: row.alert_level_if_top_ranked,
    recommended_tests: text.recommended_tests,
    immediate_actions: text.immediate_actions,
    vaccination_modifiers: row.vaccination_modifiers ?? {},
    onset_modifiers: row.onset_modifiers ?? {},
    who_basis: text.who_basis,
  }
}

/**
 * Events carry no hallmarks, weights or gates, and their incubation period is null. Code that
 * reads such fields must check the category first, as incubationFits does.
 */
function eventRecord(row: EventRow): EventRecord {
  const text = textOf(row.id)
  return {
    id: row.id,
    name: row.name,
    priority_tier: row.priority_tier,
    category: 'event',
    idsr_category: row.idsr_category,
    idsr_source_ref: row.idsr_source_ref,
    case_definition: text.case_definition,
    alert_threshold: text.alert_threshold,
    epidemic_threshold: text.epidemic_threshold,
    incubation_period_days: null,
    severity: row.severity,
    syndromes: row.syndromes,
    alert_level_if_top_ranked: row.alert_level_if_top_ranked,
    immediate_actions: text.immediate_actions,
  }
}

/** Every scored record, in the order that breaks ties. */
export const scoredRecords = rows.map((row) =>
  row.category === 'event' ? eventRecord(row) : diseaseRecord(row),
)
