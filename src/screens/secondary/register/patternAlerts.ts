import { codeText, isFlagSet, plural } from '@/core/text'
import { above, below, clinicalPicture, type ClinicalPicture, type ScoredCase } from './clinicalPicture'

/* Checks of a case against itself: findings that need attention, and classifications without findings. */

export interface PatternAlert {
  level: 'critical' | 'high' | 'medium' | 'info'
  title: string
  desc: string
}

/** A group is there when a symptom's code holds one of these. */
const SYMPTOM_GROUPS = {
  respiratory: [
    'COUGH',
    'SORE_THROAT',
    'RUNNY_NOSE',
    'DIFFICULTY_BREATHING',
    'SHORTNESS_OF_BREATH',
    'CHEST_PAIN',
  ],
  gastrointestinal: ['DIARRHEA', 'VOMITING', 'NAUSEA', 'ABDOMINAL_PAIN', 'BLOODY_STOOL'],
  neurological: [
    'HEADACHE',
    'CONFUSION',
    'SEIZURES',
    'NECK_STIFFNESS',
    'STIFF_NECK',
    'PHOTOPHOBIA',
    'ALTERED_CONSCIOUSNESS',
  ],
  haemorrhagic: ['BLEEDING', 'BLOODY_STOOL', 'PETECHIAE', 'BRUISING', 'BLEEDING_GUMS'],
  rash: ['RASH', 'SKIN_LESIONS', 'ITCHING'],
} as const

/** What was not measured does not speak against it. */
const hasNormalVitals = ({ temperature, oxygen, pulse, breaths, pressure }: ClinicalPicture): boolean =>
  (temperature === null || (temperature >= 36 && temperature < 37.5)) &&
  (oxygen === null || oxygen >= 95) &&
  (pulse === null || (pulse >= 60 && pulse <= 100)) &&
  (breaths === null || (breaths >= 12 && breaths <= 20)) &&
  (pressure === null || pressure >= 110)

function findingsOf(open: ScoredCase) {
  const picture = clinicalPicture(open)
  const { temperature, symptoms, positive, unknown } = picture
  const has = (group: keyof typeof SYMPTOM_GROUPS) =>
    symptoms.some((code) => SYMPTOM_GROUPS[group].some((part) => code.includes(part)))
  return {
    ...picture,
    respiratory: has('respiratory'),
    gastrointestinal: has('gastrointestinal'),
    neurological: has('neurological'),
    haemorrhagic: has('haemorrhagic'),
    rash: has('rash'),
    fever: temperature !== null && temperature >= 38,
    degrees: `${temperature?.toFixed(1)} C`,
    contact: positive.includes('KNOWN_CASE_CONTACT'),
    sickContact: positive.includes('SICK_PERSON_CONTACT'),
    funeral: positive.includes('FUNERAL_BURIAL'),
    lab: positive.includes('LAB_EXPOSURE'),
    unknownContact: unknown.includes('KNOWN_CASE_CONTACT'),
    unknownFuneral: unknown.includes('FUNERAL_BURIAL'),
    normalVitals: hasNormalVitals(picture),
    status: open.case_status ?? '',
    disposition: open.final_disposition ?? '',
    isCritical: open.risk_level === 'CRITICAL',
    hasFollowup: isFlagSet(open.followup_required),
  }
}
type Findings = ReturnType<typeof findingsOf>
type Rule = (findings: Findings) => PatternAlert | false

const alert = (level: PatternAlert['level'], title: string, desc: string): PatternAlert => ({
  level,
  title,
  desc,
})

const symptomsText = ({ symptoms }: Findings) => plural(symptoms.length, 'symptom')

const nonCase: Rule = (f) =>
  !f.symptoms.length &&
  !f.positive.length &&
  f.normalVitals &&
  !f.syndrome &&
  !f.isEmergency &&
  alert(
    'info',
    'Non-Case Assessment',
    'No symptoms, no exposure risk factors, vital signs within normal limits, and no syndrome classification. This traveler does not meet criteria for a suspected case under WHO IHR 2005 case definitions. Standard clearance appropriate.',
  )

const MONITORING = {
  'high-risk':
    'Known case contact requires active monitoring: daily symptom check for disease-specific incubation period. Provide health alert card.',
  'uncertain-risk':
    'Traveler could not confirm or deny high-risk exposure. Apply precautionary monitoring. Provide health alert card and self-reporting instructions.',
  'low-risk':
    'Provide health information and self-monitoring instructions. Follow-up only if symptoms develop.',
} as const

const asymptomaticContact: Rule = (f) => {
  const isExposed = f.positive.length + f.unknown.length > 0
  if (f.symptoms.length || !isExposed || !f.normalVitals || f.isEmergency) return false
  const kind =
    f.contact || f.sickContact
      ? 'high-risk'
      : f.unknownContact || f.unknownFuneral
        ? 'uncertain-risk'
        : 'low-risk'
  const counts = [
    f.positive.length && `${f.positive.length} confirmed YES`,
    f.unknown.length && `${f.unknown.length} UNKNOWN`,
  ]
  return alert(
    kind === 'high-risk' ? 'high' : 'medium',
    `Asymptomatic ${kind} Contact`,
    `Exposure assessment: ${counts.filter(Boolean).join(', ')}. Traveler is currently asymptomatic with normal vitals. ${MONITORING[kind]}`,
  )
}

const classifications: Rule[] = [
  (f) =>
    f.syndrome === 'SARI' &&
    !f.respiratory &&
    alert(
      'medium',
      'SARI Without Respiratory Symptoms',
      'Case classified as SARI (Severe Acute Respiratory Infection) but no respiratory symptoms (cough, difficulty breathing, sore throat) are recorded as present. WHO SARI case definition requires: fever + cough + onset within last 10 days + hospitalization. Verify classification or add missing symptom data.',
    ),
  (f) =>
    f.syndrome === 'ILI' &&
    !f.fever &&
    alert(
      'medium',
      'ILI Without Documented Fever',
      `Case classified as ILI (Influenza-Like Illness) but ${
        f.temperature === null
          ? 'temperature was not recorded'
          : `recorded temperature (${f.degrees}) is below 38.0 C`
      }. WHO ILI case definition requires measured fever >= 38.0 C + cough + onset within last 10 days. Review classification.`,
    ),
  (f) =>
    f.syndrome === 'AWD' &&
    !f.gastrointestinal &&
    alert(
      'medium',
      'AWD Without GI Symptoms',
      'Case classified as Acute Watery Diarrhea but no gastrointestinal symptoms (diarrhea, vomiting, abdominal pain) are recorded. Verify classification.',
    ),
  (f) =>
    f.syndrome === 'BLOODY_DIARRHEA' &&
    !f.gastrointestinal &&
    !f.haemorrhagic &&
    alert(
      'medium',
      'Bloody Diarrhea Without GI/Hemorrhagic Symptoms',
      'Classified as Bloody Diarrhea but neither GI nor hemorrhagic symptoms are recorded. This may be a data entry error. Verify.',
    ),
  (f) =>
    f.syndrome === 'MENINGITIS' &&
    !f.neurological &&
    alert(
      'medium',
      'Meningitis Without Neurological Symptoms',
      'Meningitis classification requires at least neck stiffness, headache, or altered consciousness. No neurological symptoms recorded. Verify clinical assessment.',
    ),
  (f) =>
    f.syndrome === 'VHF' &&
    !f.haemorrhagic &&
    !f.fever &&
    alert(
      'high',
      'VHF Classification Without Cardinal Signs',
      'VHF classified but neither hemorrhagic symptoms nor fever are present. VHF case definition requires fever + hemorrhagic manifestations or epidemiological link. This classification may be premature. Verify with senior clinician before initiating VHF protocol to avoid unnecessary resource deployment.',
    ),
  (f) =>
    f.syndrome === 'RASH_FEVER' &&
    !f.rash &&
    !f.fever &&
    alert(
      'medium',
      'Rash Fever Without Rash or Fever',
      'Classified as Rash with Fever but neither rash nor fever documented. Verify classification.',
    ),
]

const dispositions: Rule[] = [
  (f) =>
    f.positive.length >= 2 &&
    (f.contact || f.funeral) &&
    f.disposition === 'RELEASED' &&
    f.symptoms.length > 0 &&
    alert(
      'high',
      'Symptomatic High-Risk Contact Released',
      `Traveler has ${f.positive.length} exposures (including ${
        f.contact ? 'known case contact' : 'funeral/burial'
      }) and ${symptomsText(f)} but was RELEASED. This conflicts with WHO contact management guidelines. Consider recalling for quarantine/monitoring.`,
    ),
  (f) =>
    f.isCritical &&
    f.disposition === 'RELEASED' &&
    alert(
      'high',
      'Critical Risk Released',
      'A CRITICAL-risk case was released. Verify this was an intentional clinical decision and not a data entry error. Critical cases typically require isolation, quarantine, or referral per IHR Annex 1.',
    ),
  (f) =>
    f.isEmergency &&
    f.status === 'CLOSED' &&
    !['REFERRED', 'TRANSFERRED', 'REFERRED_HEALTH_FACILITY'].includes(f.disposition) &&
    alert(
      'high',
      'Emergency Signs — No Referral on Closure',
      'Emergency signs were documented but case was closed without referral or transfer to a health facility. Verify that emergency clinical needs were addressed and document rationale.',
    ),
]

const haemorrhagicFever: Rule = (f) => {
  if (f.syndrome !== 'VHF' || !f.fever) return false
  const isLinked = f.contact || f.funeral
  if (isLinked && f.haemorrhagic)
    return alert(
      'critical',
      'Probable VHF — Full Criteria Met',
      `Fever + VHF syndrome + hemorrhagic symptoms + ${
        f.contact ? 'known case contact' : 'funeral exposure'
      }. ALL criteria for a probable VHF case are met. IMMEDIATE ACTION: Full barrier nursing, dedicated isolation, IHR focal point notification, contact tracing. Do not transfer without biocontainment.`,
    )
  if (isLinked)
    return alert(
      'critical',
      'Suspected VHF — Epidemiological Link',
      `Fever + VHF classification + ${
        f.contact ? 'confirmed case contact' : 'funeral/burial exposure'
      }. Meets suspected VHF criteria. Initiate isolation and notify IHR focal point while awaiting lab confirmation.`,
    )
  return (
    (f.unknownContact || f.unknownFuneral) &&
    alert(
      'critical',
      'Suspected VHF — Unconfirmed Epi Link',
      `Fever + VHF classification + UNKNOWN response to ${
        f.unknownContact ? 'case contact' : 'funeral/burial'
      } exposure. Traveler could not confirm or deny epidemiological link. Per precautionary principle, treat as suspected VHF until epi link is resolved. Initiate isolation.`,
    )
  )
}

const feverDifferential = (f: Findings): string => {
  if (f.respiratory) return 'respiratory symptoms suggest SARI/influenza'
  if (f.gastrointestinal) return 'GI symptoms suggest enteric fever/cholera'
  if (f.neurological) return 'neurological symptoms suggest meningitis/encephalitis'
  if (f.haemorrhagic) return 'hemorrhagic signs suggest VHF'
  return 'undifferentiated fever — consider malaria, typhoid, rickettsia based on travel history'
}

const vitalSigns: Rule[] = [
  (f) =>
    f.fever &&
    f.respiratory &&
    (below(f.oxygen, 94) || above(f.breaths, 24)) &&
    alert(
      'high',
      'WHO SARI Case Definition Match',
      `Fever + respiratory symptoms + ${
        below(f.oxygen, 94) ? `low SpO2 (${f.oxygen}%)` : `elevated RR (${f.breaths}/min)`
      }. This presentation meets the WHO Severe Acute Respiratory Infection case definition. Initiate respiratory isolation and consider specimen collection for respiratory pathogen testing.`,
    ),
  (f) =>
    f.temperature !== null &&
    f.temperature >= 39.5 &&
    alert(
      'critical',
      `High Fever (${f.degrees})`,
      `Temperature exceeds 39.5 C. Differential diagnosis depends on symptom pattern: ${feverDifferential(f)}.`,
    ),
  (f) =>
    below(f.temperature, 35) &&
    alert(
      'high',
      `Hypothermia (${f.degrees})`,
      'Temperature below 35.0 C. In the context of infection, hypothermia is a sign of septic shock (worse prognosis than fever). Assess hemodynamic status, consider IV access and fluid resuscitation.',
    ),
  (f) =>
    below(f.oxygen, 90) &&
    alert(
      'critical',
      `Critical Hypoxemia (SpO2 ${f.oxygen}%)`,
      'SpO2 below 90%. Initiate supplemental oxygen immediately. Assess for SARI, pneumonia, pulmonary embolism, or cardiac failure. Continuous pulse oximetry required.',
    ),
  (f) =>
    below(f.pressure, 90) &&
    alert(
      'critical',
      `Hypotension (BP ${f.pressure} mmHg)`,
      'Systolic BP below 90 mmHg suggests shock. Assess volume status. In febrile patients consider septic shock or hemorrhagic shock (VHF). IV fluid resuscitation required.',
    ),
  (f) =>
    above(f.pulse, 130) &&
    alert(
      'high',
      `Severe Tachycardia (${f.pulse} bpm)`,
      `Heart rate ${f.pulse} bpm with ${
        f.fever
          ? 'fever — likely compensatory tachycardia from infection/dehydration'
          : 'no fever — consider cardiac cause, anxiety, pain, or hemorrhage'
      }.`,
    ),
  (f) =>
    above(f.breaths, 30) &&
    alert(
      'high',
      `Tachypnea (RR ${f.breaths}/min)`,
      `Respiratory rate ${f.breaths}/min. ${
        f.respiratory
          ? 'With respiratory symptoms — likely lower respiratory tract infection.'
          : 'Without respiratory symptoms — consider metabolic acidosis (DKA, sepsis), pain, or anxiety.'
      }`,
    ),
]

const syndromeAdvice = (f: Findings): string => {
  if (f.respiratory && f.fever) return 'consider ILI/SARI'
  if (f.gastrointestinal) return 'consider AWD'
  return f.neurological ? 'consider MENINGITIS/NEUROLOGICAL' : 'review clinical presentation'
}

const exposures: Rule[] = [
  (f) =>
    f.contact &&
    f.symptoms.length >= 2 &&
    f.syndrome !== 'VHF' &&
    alert(
      'high',
      'Symptomatic Known Case Contact',
      `${f.symptoms.length} symptoms in a traveler with confirmed case contact. Regardless of syndrome classification, this meets contact tracing criteria for isolation and specimen collection. Determine the disease of the index case to guide differential.`,
    ),
  (f) =>
    f.highTier.length >= 2 &&
    !f.symptoms.length &&
    alert(
      'medium',
      'Multiple High-Risk Exposures (Asymptomatic)',
      `${f.highTier.length} high-risk exposures (${f.highTier
        .map((code) => codeText(code).toLowerCase())
        .join(
          ', ',
        )}) but currently asymptomatic. This does NOT rule out infection — traveler may be in incubation. Issue health alert card and arrange active monitoring based on disease-specific incubation period.`,
    ),
  (f) =>
    f.lab &&
    f.symptoms.length > 0 &&
    alert(
      'high',
      'Symptomatic Lab Exposure',
      'Laboratory/healthcare exposure with symptoms present. Follow occupational exposure protocol: identify specific pathogen exposure, assess PPE breach, collect specimens per biosafety guidelines.',
    ),
  (f) =>
    f.symptoms.length >= 3 &&
    !f.syndrome &&
    alert(
      'medium',
      'Multiple Symptoms — No Syndrome Classified',
      `${f.symptoms.length} symptoms present but no syndrome classification has been assigned. Review symptom pattern and classify per WHO case definitions: ${syndromeAdvice(f)}.`,
    ),
  (f) =>
    f.exposures.length > 0 &&
    f.unknown.length === f.exposures.length &&
    f.symptoms.length > 0 &&
    alert(
      'medium',
      'Full Exposure Uncertainty',
      `All ${f.exposures.length} exposure questions answered UNKNOWN in a symptomatic traveler. This is clinically valid (language barrier, unable to recall) but limits risk stratification. Consider this an unresolved uncertainty — apply precautionary principle and treat as potential exposure until epidemiological link can be confirmed or excluded.`,
    ),
]

const RULES: readonly Rule[] = [
  nonCase,
  asymptomaticContact,
  ...classifications,
  ...dispositions,
  (f) =>
    f.isEmergency &&
    alert(
      'critical',
      'Emergency Signs Present',
      'Immediate clinical attention required. Activate POE emergency response. Do not delay for secondary assessment.',
    ),
  haemorrhagicFever,
  ...vitalSigns,
  ...exposures,
  (f) =>
    f.isCritical &&
    f.status === 'OPEN' &&
    alert(
      'high',
      'Critical Case Not Dispositioned',
      'CRITICAL-risk case remains in OPEN status. Immediate disposition decision required. Do not leave critical cases without a clear management plan.',
    ),
  (f) =>
    f.isCritical &&
    f.status === 'CLOSED' &&
    !f.hasFollowup &&
    alert(
      'medium',
      'Critical Case Closed — No Follow-up',
      'A CRITICAL-risk case was closed without flagging for follow-up. Verify IHR reporting obligations are met and public health follow-up is arranged.',
    ),
]

/** What stands out in a case, in the order of the rules, each title once. */
export function casePatternAlerts(open: ScoredCase | null): PatternAlert[] {
  if (!open) return []
  const findings = findingsOf(open)
  const cleared = nonCase(findings)
  if (cleared && ['CLOSED', 'DISPOSITIONED'].includes(findings.status)) return [cleared]
  const alerts = RULES.map((rule) => rule(findings)).filter((found) => found !== false)
  return alerts.filter(({ title }, at) => alerts.findIndex((other) => other.title === title) === at)
}
