/*
 * Builds the report section on symptoms and vital signs. Confirmed and excluded symptoms are each
 * grouped by clinical domain through `byDomain`, and the interpreted vital signs follow as further
 * bullets. The number of confirmed symptoms steers the rest: with none, a fixed explanation
 * replaces the symptom profile and the excluded symptoms are not listed.
 */
import type { SectionBuilder } from './reportCase'
import { interpretVitalSigns } from './clinicalVitalSigns'

/** Blood in the sputum is both a respiratory and a haemorrhagic sign. */
const DOMAINS: Readonly<Record<string, readonly string[]>> = {
  Febrile: [
    'fever',
    'high_fever',
    'very_high_fever',
    'low_grade_fever',
    'sudden_onset_fever',
    'gradual_onset_fever',
    'undulant_fever',
    'paradoxical_bradycardia',
    'chills',
    'night_sweats',
  ],
  Respiratory: [
    'cough',
    'dry_cough',
    'bloody_sputum',
    'sore_throat',
    'coryza',
    'shortness_of_breath',
    'difficulty_breathing',
    'rapid_breathing',
    'chest_pain',
    'retrosternal_pain',
  ],
  Gastrointestinal: [
    'nausea',
    'vomiting',
    'persistent_vomiting',
    'hiccups',
    'diarrhea',
    'watery_diarrhea',
    'rice_water_diarrhea',
    'bloody_diarrhea',
    'severe_dehydration',
    'muscle_cramps',
    'abdominal_pain',
  ],
  Haemorrhagic: [
    'bleeding',
    'bleeding_gums_or_nose',
    'petechial_or_purpuric_rash',
    'bruising_or_ecchymosis',
    'blood_in_vomit',
    'hematuria',
    'bloody_sputum',
  ],
  Neurological: [
    'headache',
    'severe_headache',
    'stiff_neck',
    'altered_consciousness',
    'seizures',
    'photophobia',
    'paralysis_acute_flaccid',
    'hydrophobia',
    'encephalitis_signs',
  ],
  'Dermatological/Jaundice': [
    'rash_maculopapular',
    'rash_vesicular_pustular',
    'rash_face_first',
    'painful_rash',
    'mucosal_lesions',
    'genital_lesions',
    'skin_eschar',
    'jaundice',
    'dark_urine',
  ],
  'Systemic/Constitutional': [
    'fatigue',
    'severe_fatigue',
    'malaise',
    'weakness',
    'anorexia',
    'muscle_pain',
    'joint_pain',
    'severe_joint_pain',
    'back_pain',
    'calf_muscle_pain',
  ],
}

const NO_SYMPTOM =
  "No symptom was confirmed present. Under this system's non-case criteria, derived from the least-invasive-measure principle of IHR Article 23(1)(a), a traveller with zero confirmed symptoms does not meet the threshold for secondary investigation, unless the officer observes signs that the checklist does not capture."

/**
 * The figures are part of the wording and are not read from the engine's formula, so a change to
 * the penalty or the sensitivity limit there does not reach this text.
 */
const WHY_ABSENCE_MATTERS =
  'Symptoms confirmed absent matter: the engine applies absent-hallmark penalties (−12 points for each mandatory hallmark symptom with a sensitivity of at least 0.80 that is confirmed absent). Ruling a symptom out can therefore remove a disease more decisively than leaving the symptom unmentioned.'

/**
 * Lines follow the order of DOMAINS, and domains without a match are skipped. A symptom gets a
 * line in each domain that lists it: ['fever', 'bloody_sputum'] gives Febrile, Respiratory and
 * Haemorrhagic. An id that no domain lists gets no line, though the totals in the section's first
 * paragraph still count it.
 */
const byDomain = (ids: readonly string[], line: (domain: string, found: string[]) => string): string[] =>
  Object.entries(DOMAINS).flatMap(([domain, members]) => {
    const found = ids.filter((id) => members.includes(id))
    return found.length > 0 ? [line(domain, found)] : []
  })

export const clinicalPresentation: SectionBuilder = ({ result, present, absent, vitals, symptomLabels }) => {
  const sick = present.length > 0
  const found = byDomain(present, (domain, ids) => `  ✓ ${domain}: ${symptomLabels(ids)}`)
  // Exclusions are listed only beside at least one confirmed symptom; otherwise the list stays
  // empty, which also leaves out WHY_ABSENCE_MATTERS.
  const excluded = sick
    ? byDomain(absent, (domain, ids) => `  ✗ ${domain}: ${symptomLabels(ids)} [ABSENT]`)
    : []
  // Emergency triage outranks the symptom count: it makes the section critical even with a single
  // symptom. Without it, 3 confirmed symptoms are still moderate and 4 are high.
  const emergency = result.clinical_validation.needs_emergency_triage
  return {
    id: 'clinical_presentation',
    title: '2. CLINICAL PRESENTATION ANALYSIS',
    severity: emergency ? 'critical' : present.length > 3 ? 'high' : 'moderate',
    icon: '🩺',
    paragraphs: [
      `The clinical presentation was assessed across ${present.length + absent.length} symptom data points (${present.length} confirmed present, ${absent.length} confirmed absent). The remaining symptoms of the WHO AFRO IDSR checklist were recorded as "UNKNOWN" and give the engine neither positive nor negative signals.`,
      ...(sick ? [] : [NO_SYMPTOM]),
      ...(found.length > 0 ? ['Symptom profile by clinical domain:'] : []),
      ...(excluded.length > 0 ? [WHY_ABSENCE_MATTERS] : []),
      'VITAL SIGNS INTERPRETATION:',
    ],
    bullets: [...found, ...excluded, ...interpretVitalSigns(vitals).map((line) => `  » ${line}`)],
  }
}
