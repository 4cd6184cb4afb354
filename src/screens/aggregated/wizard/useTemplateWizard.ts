import { computed, reactive, ref, watch } from 'vue'
import { isFlagSet, plural } from '@/core/text'
import type { AggregatedTemplate, TemplateColumn } from '@/db/aggregatedRecords'
import { t, tWith } from '@/i18n/displayLanguage'
import { isNumeric } from '@/records/reportTemplates'
import { userApiFailure, userApiRequest } from '@/services/userApi'
import type { NewColumn } from '../newColumn'
import { templateCountry } from '../templateCache'
import {
  blankPresetColumns,
  columnBody,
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
  /** Ends the wizard. */
  leaveFor: (path: string) => void
}

const HUB = '/aggregated-data'
const ADMIN = '/admin/aggregated-templates'

/** A template in the making. The server hears of it at the finish. */
export function useTemplateWizard({ tell, leaveFor }: Callers) {
  const draft = reactive(emptyDraft())
  const columns = ref<WizardColumn[]>([])
  const step = ref(1)
  const faults = ref<Partial<ReturnType<typeof purposeFaults>>>({})
  const isCodeEdited = ref(false)
  const isPreparing = ref(false)
  const isPublishing = ref(false)
  const finishError = ref('')
  let latestChoice = 0

  const stepKey = computed(() => WIZARD_STEPS[step.value - 1]!.key)
  const enabled = computed(() => columns.value.filter(({ is_enabled }) => is_enabled))
  const numeric = computed(() => enabled.value.filter(isNumeric))
  const warn = (message: string) => tell(t(message), 'warning')

  watch(
    () => draft.template_name,
    (name) => {
      if (!isCodeEdited.value) draft.template_code = deriveTemplateCode(name)
    },
    { flush: 'sync' },
  )

  function validatePurpose(): boolean {
    faults.value = purposeFaults(draft)
    return !Object.values(faults.value).some(Boolean)
  }

  async function applyPreset(preset: StartingPoint): Promise<void> {
    const mine = ++latestChoice
    draft.preset = preset
    isPreparing.value = preset !== 'BLANK'
    if (preset === 'BLANK') {
      columns.value = blankPresetColumns()
      return
    }
    const country = encodeURIComponent(templateCountry())
    const answer = await userApiRequest<AggregatedTemplate[]>(
      `/aggregated-templates?country_code=${country}&status=PUBLISHED&include_columns=true`,
    )
    // Another starting point was chosen meanwhile.
    if (mine !== latestChoice) return
    isPreparing.value = false
    const found = userApiFailure(answer, 'failed') ? null : sourceOf(preset, answer?.body?.data ?? [])
    if (found) columns.value = found.map(toWizardColumn)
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
    const fault = customColumnFault(column, columns.value)
    if (!fault) columns.value.push(customColumn(column))
    return fault
  }

  const removeColumn = (column: WizardColumn) =>
    void (columns.value = columns.value.filter(({ column_key }) => column_key !== column.column_key))

  /** Whether the step may be left forwards; else the officer has been told why not. */
  function isStepDone(): boolean {
    switch (stepKey.value) {
      case 'purpose':
        return validatePurpose()
      case 'start':
        if (!draft.preset) warn('Pick a starting point')
        else if (!columns.value.length) columns.value = blankPresetColumns()
        return draft.preset !== null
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
    step.value += 1
    return true
  }

  async function sendColumn(templateId: number, column: WizardColumn): Promise<boolean> {
    const send = () =>
      userApiRequest(`/aggregated-templates/${templateId}/columns`, {
        method: 'POST',
        body: columnBody(column),
      })
    let answer = await send()
    // Sent twice it is there once: the server knows the key by then.
    if (!answer?.status) answer = await send()
    if (answer?.status === 409 || !userApiFailure(answer, 'failed')) return true
    console.warn('[Wizard] add column failed', column.column_key, answer?.body)
    return false
  }

  async function carryOut(isPublished: boolean): Promise<void> {
    const { template_name, template_code, description, reporting_frequency, icon, colour } = draft
    const created = await userApiRequest<{ id?: number }>('/aggregated-templates', {
      method: 'POST',
      body: {
        country_code: templateCountry(),
        template_name: template_name.trim(),
        template_code: template_code.trim(),
        description: description.trim(),
        reporting_frequency,
        icon,
        colour,
        clone_default_columns: false,
      },
    })
    const id = created?.body?.data?.id
    const failure = userApiFailure(created, t('Could not create template'))
    if (failure || !id) {
      finishError.value = failure ?? t('Could not create template')
      return
    }
    draft.id = id

    let missing = 0
    for (const column of columns.value)
      if ((column.is_enabled || column.is_core) && !(await sendColumn(id, column))) missing += 1
    // An incomplete form must not reach the points of entry.
    if (missing) {
      tell(
        tWith('Saved as draft: {columns} could not be saved. Add them before you publish.', {
          columns: plural(missing, t('column'), t('columns')),
        }),
        'warning',
      )
      return leaveFor(ADMIN)
    }

    if (isPublished) {
      const answer = await userApiRequest(`/aggregated-templates/${id}/publish`, { method: 'POST', body: {} })
      const refused = userApiFailure(answer, 'server')
      if (refused) {
        tell(`${t('Saved as draft (publish failed:')} ${refused})`, 'warning')
        return leaveFor(ADMIN)
      }
    }
    tell(t(isPublished ? 'Published to all POEs' : 'Saved as draft'), 'success')
    leaveFor(HUB)
  }

  async function publishNewTemplate(isPublished: boolean): Promise<void> {
    if (isPublishing.value) return
    if (!validatePurpose()) {
      step.value = numberOf('purpose')
      return
    }
    if (!enabled.value.length) {
      step.value = numberOf('columns')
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
    Object.assign(draft, emptyDraft())
    columns.value = []
    faults.value = {}
    step.value = 1
    isCodeEdited.value = isPreparing.value = false
    finishError.value = ''
  }

  return reactive({
    draft,
    columns,
    step,
    stepKey,
    faults,
    isCodeEdited,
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
    isBegun: () => columns.value.length > 0 || draft.template_name !== '',
  })
}

export type TemplateWizard = ReturnType<typeof useTemplateWizard>
