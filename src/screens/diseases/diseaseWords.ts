import type { IdsrCategory, PriorityTier } from '@/intelligence/knowledge/knowledgeTypes'
import type { Tone } from '@/ui/tone'
import type { DiseaseEntry } from './browserData'

interface TierWords {
  style: Tone
  badge: string
  description: string
  routing: string
  obligation: string
}

const NATIONAL_CHANNEL = {
  routing: 'DISTRICT → PHEOC (standard IDSR)',
  obligation: 'Report through national IDSR channel within 48h.',
}

const TIERS: Readonly<Record<PriorityTier, TierWords>> = {
  tier_1_ihr_critical: {
    style: 'critical',
    badge: 'IHR TIER 1',
    description:
      'Single confirmed case = PHEIC. WHO notification within 24h — legally required under IHR 2005.',
    routing: 'NATIONAL → WHO (24h mandatory)',
    obligation: 'Mandatory — any confirmed case = PHEIC. Notify WHO ≤24h.',
  },
  tier_2_ihr_annex2: {
    style: 'warning',
    badge: 'IHR TIER 2',
    description:
      'IHR Annex 2 epidemic-prone disease. Apply four-question decision instrument. Notify National IHR Focal Point if ≥2 YES answers.',
    routing: 'PHEOC or NATIONAL (Annex 2 instrument)',
    obligation: 'Required if four-question Annex 2 test returns ≥2 YES.',
  },
  tier_2_ihr_equivalent: {
    ...NATIONAL_CHANNEL,
    style: 'warning',
    badge: 'WHO PRIORITY',
    description: 'WHO AFRO Priority 1 disease. Equivalent IHR obligations apply.',
  },
  tier_3_who_notifiable: {
    ...NATIONAL_CHANNEL,
    style: 'info',
    badge: 'WHO NOTIFIABLE',
    description: 'National reporting required. Document in IDSR system within 48h.',
  },
  tier_4_syndromic: {
    ...NATIONAL_CHANNEL,
    style: 'neutral',
    badge: 'SYNDROMIC',
    description: 'Important travel-medicine differential. Standard POE precautions.',
  },
}

export const tierStyleKey = (record: DiseaseEntry) => TIERS[record.priority_tier].style
export const tierBadgeLabel = (record: DiseaseEntry) => TIERS[record.priority_tier].badge
export const tierDescription = (record: DiseaseEntry) => TIERS[record.priority_tier].description
export const ihrRoutingText = (record: DiseaseEntry) => TIERS[record.priority_tier].routing
export const notificationObligationText = (record: DiseaseEntry) => TIERS[record.priority_tier].obligation

const IDSR_CATEGORIES: Readonly<Record<IdsrCategory, { label: string; tone: Tone }>> = {
  pheic: { label: 'PHEIC', tone: 'critical' },
  epidemic_prone: { label: 'Epidemic-prone', tone: 'warning' },
  eradication_elimination: { label: 'Eradication / Elimination', tone: 'ok' },
  other_major_public_health: { label: 'Other major public health', tone: 'info' },
}

export const idsrCategoryLabel = (record: DiseaseEntry) => IDSR_CATEGORIES[record.idsr_category].label
export const idsrCategoryTone = (record: DiseaseEntry) => IDSR_CATEGORIES[record.idsr_category].tone

const LEVEL_TONES = new Map<string, Tone>([
  ['critical', 'critical'],
  ['high', 'warning'],
  ['medium', 'info'],
])

export const alertLevelTone = (level: string): Tone => LEVEL_TONES.get(level) ?? 'neutral'

const RISK_TONES = new Map<string, Tone>([
  ['VERY_HIGH', 'critical'],
  ['HIGH', 'warning'],
  ['MODERATE', 'info'],
  ['LOW', 'ok'],
])

export const exposureRiskTone = (risk: string): Tone => RISK_TONES.get(risk) ?? 'neutral'

/** The sheet warns of both upper levels alike. */
export const exposureBannerTone = (risk: string) =>
  risk === 'VERY_HIGH' || risk === 'HIGH' ? 'critical' : risk === 'MODERATE' ? 'warning' : 'info'

const UNKNOWN = '—'

export const fatalityText = ({ case_fatality_rate_pct: rate }: DiseaseEntry): string =>
  rate === undefined ? UNKNOWN : `${rate}%`

/** An unknown rate must not look like a low one. */
export function cfrStyleKey({ case_fatality_rate_pct: rate }: DiseaseEntry): Tone {
  if (rate === undefined) return 'neutral'
  if (rate >= 30) return 'critical'
  if (rate >= 10) return 'warning'
  return rate >= 1 ? 'info' : 'ok'
}

export const incubationRange = ({ incubation_days: days }: DiseaseEntry): string =>
  days ? `${days.min}–${days.max}d` : UNKNOWN

/** Some times are told in weeks or months, with their own word. */
export function typicalIncubation({ incubation_days: days }: DiseaseEntry): string {
  if (!days) return UNKNOWN
  return /\d$/.test(days.typical) ? `${days.typical}d` : days.typical
}
