/*
 * Words the vital-sign alerts and critical flags that clinical validation has already produced.
 * Each alert is joined with a fixed note on its clinical meaning, then the flags and an emergency
 * notice follow when they apply. The readings are not compared with thresholds here.
 */
import type { VitalAlert } from '../../engine/engineTypes'
import type { SectionBuilder } from './auditedCase'

/**
 * Keys must match those of vital_alerts. The thresholds in the notes are prose: the same note is
 * printed for a vital sign whatever its reading was.
 */
const VITALS = new Map([
  [
    'temperature',
    {
      label: 'Temperature',
      significance:
        'Fever ≥38.5°C is the WHO AFRO IDSR threshold for notifiable febrile illness. Hyperpyrexia (≥40°C) carries risk of febrile seizures and multi-organ failure.',
    },
  ],
  [
    'pulse',
    {
      label: 'Pulse rate',
      significance:
        'Tachycardia in a febrile traveller may indicate sepsis, severe malaria, or VHF shock phase.',
    },
  ],
  [
    'respiratory',
    {
      label: 'Respiratory rate',
      significance:
        'Respiratory rate ≥30/min is a WHO SARI emergency criterion and indicates respiratory failure risk.',
    },
  ],
  [
    'spo2',
    {
      label: 'Oxygen saturation',
      significance:
        'SpO2 <90% requires immediate supplemental oxygen and meets WHO EMERGENCY triage criteria.',
    },
  ],
  [
    'bp',
    {
      label: 'Blood pressure',
      significance:
        'Systolic <90 mmHg constitutes shock and may indicate sepsis, severe haemorrhage, or VHF late phase.',
    },
  ],
])

/**
 * An alert for a vital sign not in the table keeps its message under the raw key and merely lacks
 * the note on significance.
 */
function alertLine([key, { msg }]: [string, VitalAlert]): string {
  const vital = VITALS.get(key)
  return vital ? `${vital.label}: ${msg} Clinical significance: ${vital.significance}` : `${key}: ${msg}`
}

export const vitalSigns: SectionBuilder = ({ result }) => {
  const { vital_alerts = {}, critical_flags = [], needs_emergency_triage } = result.clinical_validation
  const alerts = Object.entries(vital_alerts)
  // Either source is enough: critical flags without any alert still give a section, and so do
  // alerts without flags.
  if (alerts.length === 0 && critical_flags.length === 0) return null
  // Empty strings separate the blocks, so bullets is longer than the list of findings: two alerts,
  // one flag and an emergency give 2 + 2 + 2 = 6 entries.
  return {
    id: 'vital_signs',
    title: '🩺 VITAL SIGNS CLINICAL INTERPRETATION',
    level: needs_emergency_triage ? 'critical' : 'high',
    body: 'The readings were interpreted against the WHO emergency thresholds and those of WHO AFRO IDSR. Vital signs feed the IHR risk computation (computeIHRRiskLevel): critical readings can raise the routing level independently of disease scores.',
    bullets: [
      ...alerts.map(alertLine),
      ...(critical_flags.length > 0 ? ['', `CRITICAL CLINICAL FLAGS: ${critical_flags.join(', ')}`] : []),
      ...(needs_emergency_triage
        ? [
            '',
            '⚠ EMERGENCY TRIAGE REQUIRED: One or more vital signs or symptom patterns meet the WHO emergency triage threshold. The traveller should not be released without emergency medical assessment.',
          ]
        : []),
    ],
  }
}
