import { computed, reactive, ref, toRefs, watch } from 'vue'
import { listedIn } from '@/core/http'
import { isFlagSet } from '@/core/text'
import type { AggregatedTemplate, TemplateColumn } from '@/db/aggregatedRecords'
import { t, tCount, tWith } from '@/i18n/displayLanguage'
import { isNumeric } from '@/records/reportTemplates'
import { userApiRequest } from '@/services/userApi'
import type { NewColumn } from '../newColumn'
import { templateCountry } from '../templateCache'
import { createTemplate } from './createTemplate'
import {
  blankPresetColumns,
  customColumn,
  customColumnFault,
  deriveTemplateCode,
  emptyDraft,
  limitFault,
  purposeFaults,
  toWizardColumn,
  type StartingPoint,
  type WizardColumn,
} from './templateDraft'
import type { WizardStep } from './wizardAdvice'

export const WIZARD_STEPS: readonly { key: WizardStep; label: string }[] = [
  { key: 'purpose', label: 'Purpose' },
  { key: 'start', label: 'Start from' },
  { key: 'columns', label: 'Columns' },
  { key: 'validation', label: 'Rules' },
  { key: 'publish', label: 'Publish' },
]
const numberOf = (key: WizardStep) => WIZARD_STEPS.findIndex((step) => step.key === key) + 1

interface Callers {
  tell: (message: string, colour: 'success' | 'warning') => void
  /** Tells something that takes longer to read. */
  explain: (title: string, message: string) => void
  /** Ends the wizard. */
  leaveFor: (path: string) => unknown
}

const HUB = '/aggregated-data'
const ADMIN = '/admin/aggregated-templates'

/** What an administrator has entered; the code counts as edited before the name comes. */
const emptyEntries = () => ({
  isCodeEdited: false,
  draft: emptyDraft(),
  columns: [] as WizardColumn[],
  step: 1,
})

/** A template in the making. The server hears of it at the finish. */
export function useTemplateWizard({ tell, explain, leaveFor }: Callers) {
  const entries = reactive(emptyEntries())
  const faults = ref<Partial<ReturnType<typeof purposeFaults>>>({})
  const isPreparing = ref(false)
  const isPublishing = ref(false)
  const finishError = ref('')
  let latestChoice = 0

  const stepKey = computed(() => WIZARD_STEPS[entries.step - 1]!.key)
  const enabled = computed(() => entries.columns.filter(({ is_enabled }) => is_enabled))
  const numeric = computed(() => enabled.value.filter(isNumeric))
  const warn = (message: string) => tell(t(message), 'warning')

  watch(
    () => entries.draft.template_name,
    (name) => {
      if (!entries.isCodeEdited) entries.draft.template_code = deriveTemplateCode(name)
    },
    { flush: 'sync' },
  )

  function validatePurpose(): boolean {
    faults.value = purposeFaults(entries.draft)
    return !Object.values(faults.value).some(Boolean)
  }

  async function applyPreset(preset: StartingPoint): Promise<void> {
    const mine = ++latestChoice
    entries.draft.preset = preset
    isPreparing.value = preset !== 'BLANK'
    if (preset === 'BLANK') {
      entries.columns = blankPresetColumns()
      return
    }
    const country = encodeURIComponent(templateCountry())
    const answer = await userApiRequest(
      `/aggregated-templates?country_code=${country}&status=PUBLISHED&include_columns=true`,
    )
    // Another starting point was chosen meanwhile.
    if (mine !== latestChoice) return
    isPreparing.value = false
    const found = sourceOf(preset, listedIn<AggregatedTemplate>(answer)?.items ?? [])
    if (found) entries.columns = found.map(toWizardColumn)
    else warn('The columns could not be loaded. Tap again to retry, or choose another start.')
  }

  function sourceOf(
    preset: StartingPoint,
    templates: readonly AggregatedTemplate[],
  ): readonly TemplateColumn[] | null {
    const coded = (code: string) => templates.find(({ template_code }) => template_code === code)
    if (preset === 'CLONE') return templates[0] ? (templates[0].columns ?? []) : null
    const source =
      preset === 'WHO'
        ? (coded('WHO_BASELINE_POE_V1') ?? templates.find(({ is_default }) => isFlagSet(is_default)))
        : (coded('DAILY_POE_TALLY_V1') ?? templates[0])
    return source?.columns ?? null
  }

  /** Null when the column was added; else why not. */
  function addCustomColumn(column: NewColumn): string | null {
    const fault = customColumnFault(column, entries.columns)
    if (!fault) entries.columns.push(customColumn(column))
    return fault
  }

  const removeColumn = (column: WizardColumn) =>
    void (entries.columns = entries.columns.filter(({ column_key }) => column_key !== column.column_key))

  /** Whether the step may be left forwards; else the officer has been told why not. */
  function isStepDone(): boolean {
    switch (stepKey.value) {
      case 'purpose':
        return validatePurpose()
      case 'start':
        if (!entries.draft.preset) warn('Pick a starting point')
        else if (!entries.columns.length) entries.columns = blankPresetColumns()
        return entries.draft.preset !== null
      case 'columns':
        if (!enabled.value.length) warn('Enable at least one column')
        return enabled.value.length > 0
      case 'validation':
        return !numeric.value.some(limitFault)
      default:
        return false
    }
  }

  function nextStep(): boolean {
    if (isPreparing.value || !isStepDone()) return false
    entries.step += 1
    return true
  }

  async function carryOut(isPublished: boolean): Promise<unknown> {
    const { draft } = entries
    const isWanted = () => entries.draft === draft
    const finish = await createTemplate(draft, entries.columns, { isPublished, isWanted })
    if (!isWanted() && finish.kind !== 'done') return
    const draftPage = `${ADMIN}?template=${draft.id}`
    switch (finish.kind) {
      case 'stopped':
        return (finishError.value = finish.why)
      case 'incomplete':
        explain(
          tWith('Saved as draft without {columns}', {
            columns: tCount(finish.missing.length, 'column'),
          }),
          tWith('Missing: {names}. Add them before you publish.', { names: finish.missing.join(', ') }),
        )
        return leaveFor(draftPage)
      case 'unpublished':
        tell(`${t('Saved as draft (publish failed:')} ${finish.why})`, 'warning')
        return leaveFor(draftPage)
      case 'done':
        tell(t(isPublished ? 'Published to all POEs' : 'Saved as draft'), 'success')
        return isWanted() && leaveFor(HUB)
    }
  }

  async function publishNewTemplate(isPublished: boolean): Promise<void> {
    if (isPublishing.value) return
    if (!validatePurpose()) {
      entries.step = numberOf('purpose')
      return
    }
    if (!enabled.value.length) {
      entries.step = numberOf('columns')
      return warn('Enable at least one column')
    }
    isPublishing.value = true
    finishError.value = ''
    try {
      await carryOut(isPublished)
    } finally {
      isPublishing.value = false
    }
  }

  function startAfresh(): void {
    latestChoice += 1
    Object.assign(entries, emptyEntries())
    faults.value = {}
    isPreparing.value = false
    finishError.value = ''
  }

  return reactive({
    ...toRefs(entries),
    /** For whoever keeps what was entered. */
    entries,
    stepKey,
    faults,
    isPreparing,
    isPublishing,
    finishError,
    enabled,
    numeric,
    applyPreset,
    addCustomColumn,
    removeColumn,
    nextStep,
    publishNewTemplate,
    startAfresh,
    isBegun: () => entries.columns.length > 0 || entries.draft.template_name !== '',
  })
}

export type TemplateWizard = ReturnType<typeof useTemplateWizard>
