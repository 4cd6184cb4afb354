import { t, tWith } from '@/i18n/displayLanguage'
import { isNumeric } from '@/records/reportTemplates'
import type { TemplateDraft, WizardColumn } from './templateDraft'

export type WizardStep = 'purpose' | 'start' | 'columns' | 'validation' | 'publish'

export interface Advice {
  level: 'warn' | 'tip' | 'insight' | 'info'
  symbol: string
  title: string
  text: string
}

const advice = (level: Advice['level'], symbol: string, title: string, text: string): Advice => ({
  level,
  symbol,
  title: t(title),
  text: t(text),
})
const DISEASES = /vhf|ebola|marburg|cholera|polio|meningit|mpox|yellow.?fever/

function onPurpose({ template_name, description, reporting_frequency: frequency }: TemplateDraft): Advice[] {
  const name = template_name.toLowerCase()
  const all = `${name} ${description.toLowerCase()}`
  const found: Advice[] = []
  if (!name)
    found.push(
      advice(
        'tip',
        '✨',
        'Name your report',
        'Start with what the report measures (e.g. "Weekly VHF surveillance"). POE users will see this exact name on their card — keep it short and specific.',
      ),
    )
  else if (name.length < 6)
    found.push(
      advice(
        'warn',
        '!',
        'Name looks short',
        "Aim for 3-6 words so POE users know exactly what they're submitting.",
      ),
    )
  if (/outbreak|sitrep|event|cluster/.test(all) && !['EVENT', 'AD_HOC'].includes(frequency))
    found.push(
      advice(
        'insight',
        '💡',
        'Consider EVENT frequency',
        'The name sounds like an outbreak/sitrep report — EVENT or AD_HOC usually fits better than a fixed cadence.',
      ),
    )
  if (/tally|count|daily|check/.test(name) && ['WEEKLY', 'MONTHLY'].includes(frequency))
    found.push(
      advice(
        'insight',
        '💡',
        'Consider DAILY frequency',
        'Short-cycle tally reports are usually submitted daily. Weekly cadence risks stale operational data.',
      ),
    )
  if (DISEASES.test(all))
    found.push(
      advice(
        'info',
        'ℹ️',
        'IHR Tier 1/2 disease detected',
        'This looks disease-specific. Consider enabling IHR-aligned columns (lab samples, isolation, WHO notification flag) in the Columns step.',
      ),
    )
  if (description.length < 20)
    found.push(
      advice(
        'tip',
        '📝',
        'Add a description',
        'A one-sentence description tells POE users what context to capture. It also surfaces in dashboards.',
      ),
    )
  return found
}

function onStart({ reporting_frequency: frequency, preset }: TemplateDraft): Advice[] {
  if (frequency === 'DAILY')
    return [
      advice(
        'insight',
        '💡',
        'Start with Daily Tally',
        'DAILY reports work best with a minimal column set (5-9 fields). The Daily Tally preset is purpose-built for this cadence.',
      ),
    ]
  if (frequency === 'WEEKLY' && !preset)
    return [
      advice(
        'insight',
        '💡',
        'Start with WHO AFRO baseline',
        "Weekly IDSR-aligned reports match the full WHO AFRO 57-column baseline out of the box. Toggle off what you don't need in the next step.",
      ),
    ]
  if (frequency === 'EVENT')
    return [
      advice(
        'insight',
        '💡',
        'Clone an existing sitrep template',
        'Event/outbreak reports reuse most columns between templates. Cloning is faster than building from scratch.',
      ),
    ]
  return []
}

function onColumns({ reporting_frequency: frequency }: TemplateDraft, enabled: readonly WizardColumn[]) {
  const has = (key: string) => enabled.some(({ column_key }) => column_key === key)
  const count = enabled.length
  const found: Advice[] = []
  if (count < 3)
    found.push({
      level: 'warn',
      symbol: '!',
      title: t('Too few enabled columns'),
      text: tWith(
        'Only {count} enabled — WHO baseline for any aggregated report is ≥ 5 (total screened, gender, symptomatic).',
        { count },
      ),
    })
  if (count > 40)
    found.push({
      level: 'warn',
      symbol: '!',
      title: t('Lots of columns enabled'),
      text: tWith(
        '{count} enabled — long forms discourage submission. If this is meant for a busy POE user, prune to essentials.',
        { count },
      ),
    })
  if (frequency === 'DAILY' && count > 15)
    found.push(
      advice(
        'insight',
        '💡',
        'Daily forms should be short',
        'Aim for ≤ 15 columns for daily cadence so POE users can complete in under 2 minutes.',
      ),
    )
  if (!has('fever_above_38') && ['DAILY', 'WEEKLY'].includes(frequency))
    found.push(
      advice(
        'tip',
        '🌡️',
        'Consider enabling "Fever ≥ 38 °C"',
        'A near-universal IDSR indicator — your dashboards will expect it.',
      ),
    )
  if (!has('ill_travellers_detected') && frequency !== 'EVENT')
    found.push(
      advice(
        'tip',
        '🚑',
        'Enable "Ill travellers detected"',
        'The denominator for all outcomes (isolation, referral, contact tracing) — enable it unless this report is syndrome-only.',
      ),
    )
  if (has('total_male') !== has('total_female'))
    found.push(
      advice(
        'warn',
        '!',
        'Gender breakdown is incomplete',
        'Enable BOTH total_male and total_female so the submission wizard can validate the gender sum.',
      ),
    )
  return found
}

function onRules(enabled: readonly WizardColumn[]): Advice[] {
  const numeric = enabled.filter(isNumeric)
  const found: Advice[] = []
  if (numeric.length && !numeric.some(({ min_value, max_value }) => min_value || max_value))
    found.push(
      advice(
        'tip',
        '🔒',
        'Add at least one max limit',
        'Max limits catch data entry typos (e.g. "1000000" for 1,000). Set max_value on the top 3 highest-signal fields.',
      ),
    )
  if (numeric.filter(({ is_required }) => is_required).length < 2)
    found.push(
      advice(
        'tip',
        '✨',
        'Mark at least 2 fields required',
        'Required fields force completeness. Core columns are implicitly required — but consider marking domain-specific ones too.',
      ),
    )
  return found
}

function onPublish({ preset }: TemplateDraft, enabled: readonly WizardColumn[]): Advice[] {
  const found: Advice[] = []
  if (enabled.length < 3)
    found.push(
      advice(
        'warn',
        '!',
        'Not enough columns to publish',
        'Server requires at least 1 enabled column — 3+ is the sensible minimum for a useful report.',
      ),
    )
  found.push(
    advice(
      'info',
      '📡',
      'Publishing propagates instantly',
      'Every POE in your country will see this template within 30 seconds. You can always retire it later — historical submissions are preserved.',
    ),
  )
  if (preset === 'CLONE')
    found.push(
      advice(
        'info',
        'ℹ️',
        'This is a clone',
        'You started from an existing template — the original is untouched. Any changes you made here only apply to this new template.',
      ),
    )
  return found
}

/** What an experienced colleague would say at this step. */
export function wizardAdvice(
  step: WizardStep,
  draft: TemplateDraft,
  columns: readonly WizardColumn[],
): Advice[] {
  const enabled = columns.filter(({ is_enabled }) => is_enabled)
  switch (step) {
    case 'purpose':
      return onPurpose(draft)
    case 'start':
      return onStart(draft)
    case 'columns':
      return onColumns(draft, enabled)
    case 'validation':
      return onRules(enabled)
    case 'publish':
      return onPublish(draft, enabled)
  }
}
