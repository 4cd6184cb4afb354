/*
 * Turns the leading candidate and the engine's global flags into one critical section of
 * instructions. Fixed wording for raised flags is merged with the candidate's own actions and
 * tests, and the order of the bullets array is the priority the reader sees. A non-case, or a case
 * with no leading candidate, yields null instead of a section.
 */
import type { SectionBuilder } from './auditedCase'

/**
 * Stands apart from ACTIONS_BY_FLAG because it must come before the candidate's own actions, while
 * the entries of that table come after them.
 */
const ISOLATION = 'IMMEDIATE ISOLATION — Full IPC precautions before any other action.'

/**
 * Key order is print order: if the cholera and IHR flags are both raised, the IHR line comes first
 * however global_flags is ordered. A flag without an entry here adds no bullet.
 */
const ACTIONS_BY_FLAG: Readonly<Record<string, string>> = {
  NEEDS_IHR_NOTIFICATION: 'NOTIFY IHR NATIONAL FOCAL POINT within 24 hours per IHR 2005 Article 6.',
  NEEDS_EMERGENCY_REFERRAL: 'EMERGENCY MEDICAL REFERRAL — do not delay for documentation.',
  AFP_SURVEILLANCE_ACTIVATED:
    'AFP SURVEILLANCE: Collect bilateral stool specimens within 14 days. Notify WHO GPEI surveillance officer.',
  CHOLERA_PROTOCOL_ACTIVATED:
    'CHOLERA PROTOCOL: Aggressive ORS/IV rehydration immediately. Enteric precautions. GTFCC notification.',
  RABIES_PROTOCOL_ACTIVATED:
    'RABIES: Once symptomatic, virtually 100% fatal. Palliative care referral. Assess bite history for contact tracing.',
  BIOTERRORISM_PROTOCOL_ACTIVATED:
    'BIOTERRORISM PROTOCOL: Notify law enforcement and national health security authority simultaneously with WHO.',
}

export const recommendedActions: SectionBuilder = ({ result, top }) => {
  if (result.is_non_case || !top) return null
  const raised = (flag: string) => result.global_flags.includes(flag)
  return {
    id: 'recommended_actions',
    title: '⚡ IMMEDIATE ACTIONS REQUIRED',
    level: 'critical',
    body: 'These actions follow from the clinical assessment, the triage override rules, WHO disease-specific guidance and the notification requirements of IHR 2005. Actions are listed in order of priority.',
    bullets: [
      ...(raised('NEEDS_IMMEDIATE_ISOLATION') ? [ISOLATION] : []),
      ...(top.immediate_actions ?? []),
      ...Object.entries(ACTIONS_BY_FLAG).flatMap(([flag, action]) => (raised(flag) ? [action] : [])),
      'DOCUMENT ALL FINDINGS in Tavrin secondary screening record before releasing or escalating.',
      ...(top.recommended_tests ?? []).map((test) => `LAB: ${test}`),
    ],
  }
}
