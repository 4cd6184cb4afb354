import { computed, reactive, ref, shallowRef } from 'vue'
import { listedIn } from '@/core/http'
import { isFlagSet, plural } from '@/core/text'
import type { AggregatedTemplate, TemplateColumn } from '@/db/aggregatedRecords'
import { isSame, merge } from '@/db/merge'
import { replacedIn, type Replaced } from '@/frames/form/replaced'
import { t, tWith } from '@/i18n/displayLanguage'
import { isColumnKey } from '@/records/reportTemplates'
import { userApiFailure, userApiRequest, type UserApiAnswer } from '@/services/userApi'
import type { Question } from '@/ui/dialogs'
import type { ToastColour } from '@/ui/toast'
import type { NewColumn } from '../newColumn'
import { templateCountry } from '../templateCache'

export type EditedField =
  'is_enabled' | 'column_label' | 'dashboard_visible' | 'report_visible' | 'aggregation_fn'

interface Callers {
  tell: (message: string, colour: ToastColour) => void
  ask: (question: Question) => Promise<boolean>
  /** Tells what somebody else had entered where this administrator's text holds. */
  tellReplaced: (replaced: Replaced | null) => unknown
  isAdmin: () => boolean
}

interface LoadedTemplate {
  template?: AggregatedTemplate
  columns?: TemplateColumn[]
}

type TemplateTexts = Pick<AggregatedTemplate, 'template_name' | 'description'>
const textsOf = ({ template_name, description }: TemplateTexts): TemplateTexts => ({
  template_name,
  description,
})

/** Deleted before, by somebody else or by a request whose answer got lost. */
const isGone = (answer: UserApiAnswer | null) => answer?.status === 404 && answer.body?.success === false

/** The report templates of the country, as they lie on the server. Nothing here works without it. */
export function useTemplateAdmin({ tell, ask, tellReplaced, isAdmin }: Callers) {
  const templates = shallowRef<AggregatedTemplate[]>([])
  const selectedId = ref<number | null>(null)
  const template = ref<AggregatedTemplate | null>(null)
  const columns = ref<TemplateColumn[]>([])
  const isListLoading = ref(false)
  /** Nobody knows which templates there are now; those that were listed before stay. */
  const hasFailed = ref(false)
  const isTemplateLoading = ref(false)
  /** What is under way for the shown template: its buttons wait. */
  const isChanging = ref(false)
  let latestLoad = 0
  /** Name and description as the server last told them: only what differs was typed here. */
  const told = shallowRef<TemplateTexts | null>(null)

  const isLocked = computed(() => isFlagSet(template.value?.locked))
  const pathOf = ({ id }: { id: number }) => `/aggregated-templates/${id}`

  /** A change, which may arrive twice: each of them says what shall be, not what shall be different. */
  const send = (path: string, method: 'POST' | 'PATCH' | 'DELETE', body: Record<string, unknown> = {}) =>
    userApiRequest(path, { method, body, isRepeatable: true })

  /** Whether it worked; if not, the officer has been told. */
  function succeeded(answer: UserApiAnswer | null, otherwise: string): boolean {
    const failure = userApiFailure(answer, otherwise)
    if (failure) tell(failure, 'danger')
    return !failure
  }

  /** A template and its columns as the server has them now. */
  const readTemplate = async ({ id }: { id: number }): Promise<LoadedTemplate | null> => {
    const answer = await userApiRequest<LoadedTemplate>(pathOf({ id }))
    return userApiFailure(answer, 'failed') ? null : (answer?.body?.data ?? null)
  }

  async function loadTemplate(id: number): Promise<void> {
    const mine = ++latestLoad
    selectedId.value = id
    isTemplateLoading.value = true
    const loaded = await readTemplate({ id })
    if (mine !== latestLoad) return
    isTemplateLoading.value = false
    if (!loaded?.template) {
      tell(t('Failed to load template'), 'danger')
      // What is marked as chosen is what every change goes to.
      selectedId.value = template.value?.id ?? null
      return
    }
    template.value = { ...loaded.template, columns: [] }
    told.value = textsOf(loaded.template)
    columns.value = loaded.columns ?? []
  }

  async function loadTemplates(): Promise<void> {
    if (isListLoading.value) return
    isListLoading.value = true
    const path = `/aggregated-templates?country_code=${encodeURIComponent(templateCountry())}`
    const answer = await userApiRequest(path)
    isListLoading.value = false
    const listed = listedIn<AggregatedTemplate>(answer)
    hasFailed.value = !listed
    if (!listed) {
      const otherwise = t('Failed to load templates')
      return tell(userApiFailure(answer, otherwise) ?? otherwise, 'danger')
    }
    templates.value = listed.items
    const first = templates.value.find(({ is_active }) => isFlagSet(is_active)) ?? templates.value[0]
    if (first && selectedId.value === null) await loadTemplate(first.id)
  }

  /** Enters the screen; with an id, at that template. */
  async function open(id: number | null): Promise<void> {
    await Promise.all([id && loadTemplate(id), loadTemplates()])
  }

  /** After a restore the number of a template may be another one's: its code tells. */
  function isReplaced(shown: AggregatedTemplate, latest: AggregatedTemplate | undefined): boolean {
    if (!latest || latest.template_code === shown.template_code) return false
    tell(t('This template was removed or replaced meanwhile. Look at the list again.'), 'danger')
    void loadTemplates()
    return true
  }

  /**
   * One change to the shown template at a time, and only by those who may. `name` is the server's: the field may
   * hold something half typed.
   */
  async function change(carryOut: (shown: AggregatedTemplate, name: string) => Promise<void>): Promise<void> {
    const shown = template.value
    if (!shown || !isAdmin() || isChanging.value) return
    isChanging.value = true
    try {
      const latest = (await readTemplate(shown))?.template
      if (!isReplaced(shown, latest)) await carryOut(shown, (latest ?? told.value ?? shown).template_name)
    } finally {
      isChanging.value = false
    }
  }

  async function reloadAfter(shown: AggregatedTemplate, message: string): Promise<void> {
    await loadTemplates()
    await loadTemplate(shown.id)
    tell(t(message), 'success')
  }

  async function saveTemplateMeta(): Promise<void> {
    const shown = template.value
    if (!shown || !isAdmin() || isLocked.value) return
    const [before, typed] = [told.value ?? {}, textsOf(shown)]
    if (isSame(before, typed)) return
    const latest = (await readTemplate(shown))?.template
    if (!latest) return tell(t('Save failed'), 'danger')
    if (isReplaced(shown, latest)) return
    const texts = merge(before, typed, textsOf(latest))
    const answer = await send(pathOf(shown), 'PATCH', { ...texts })
    if (!succeeded(answer, t('Save failed'))) return
    // What was typed meanwhile stays.
    Object.assign(shown, merge(typed, textsOf(shown), texts))
    if (template.value?.id === shown.id) told.value = texts
    templates.value = templates.value.map((each) => (each.id === shown.id ? { ...each, ...texts } : each))
    tell(t('Saved'), 'success')
    tellReplaced(replacedIn(before, typed, textsOf(latest)))
  }

  const publishTemplate = () =>
    change(async (shown) => {
      const answer = await send(`${pathOf(shown)}/publish`, 'POST')
      if (succeeded(answer, t('Publish failed'))) await reloadAfter(shown, 'Published to all POEs')
    })

  const retireTemplate = () =>
    change(async (shown, name) => {
      const isSure = await ask({
        title: tWith('Retire "{name}"? POE users will stop seeing it.', { name }),
        message: t('Historical submissions are preserved.'),
        confirm: t('Retire'),
        danger: true,
      })
      if (!isSure) return
      const answer = await send(`${pathOf(shown)}/retire`, 'POST')
      if (succeeded(answer, t('Retire failed'))) await reloadAfter(shown, 'Template retired')
    })

  const toggleTemplateLock = () =>
    change(async (shown) => {
      const unlock = isLocked.value
      const answer = await send(`${pathOf(shown)}/lock`, 'POST', { unlock })
      if (!succeeded(answer, t('Lock toggle failed'))) return
      Object.assign(shown, unlock ? { locked: 0, locked_by_user_id: null, locked_at: null } : { locked: 1 })
      tell(t(unlock ? 'Template unlocked — edits allowed' : 'Template locked'), 'success')
    })

  async function askDespiteReports(name: string, count: number): Promise<boolean> {
    return ask({
      title: tWith('"{name}" has {reports} on record.', { name, reports: plural(count, 'submission') }),
      message: t(
        'The submissions will be kept (template_id is preserved for audit) but the template itself will be permanently deleted.',
      ),
      confirm: t('Continue'),
      danger: true,
    })
  }

  const deleteTemplate = () =>
    change(async (shown, name) => {
      if (isFlagSet(shown.is_default)) {
        tell(t('The default template cannot be deleted.'), 'danger')
        return
      }
      const isSure = await ask({
        title: tWith('Delete "{name}" permanently?', { name }),
        message: t(
          'The template disappears from every POE at the next sync. Historical submissions are preserved for audit.',
        ),
        confirm: t('Delete'),
        danger: true,
      })
      if (!isSure) return
      let answer = await send(pathOf(shown), 'DELETE')
      const reports = answer?.status === 409 ? answer.body?.error?.submissions_count : null
      if (reports) {
        if (!(await askDespiteReports(name, reports))) return
        answer = await send(`${pathOf(shown)}?cascade=true`, 'DELETE', {
          cascade: true,
          confirm: 'DELETE_WITH_SUBMISSIONS',
        })
      }
      if (!isGone(answer) && !succeeded(answer, t('Delete failed'))) return
      tell((!isGone(answer) && answer?.body?.message) || t('Template deleted'), 'success')
      template.value = selectedId.value = null
      columns.value = []
      await loadTemplates()
    })

  /** Shown at once; a change that the server refuses goes back to what it holds. */
  async function patchColumn(
    column: TemplateColumn,
    field: EditedField,
    value: string | 0 | 1,
  ): Promise<void> {
    const shown = template.value
    if (!shown || isSame(column[field], value)) return
    if (!isAdmin()) return tell(t('Only NATIONAL_ADMIN can edit columns'), 'warning')
    if (isLocked.value) {
      tell(t('Template is locked — unlock it first'), 'warning')
      return loadTemplate(shown.id)
    }
    const [before, entered] = [{ [field]: column[field] }, { [field]: value }]
    Object.assign(column, entered)
    // Of a switch nobody's other entry can be replaced.
    const latest =
      typeof value === 'string' && (await readTemplate(shown))?.columns?.find(({ id }) => id === column.id)
    const answer = await send(`/aggregated-template-columns/${column.id}`, 'PATCH', entered)
    if (succeeded(answer, tWith('Update failed (HTTP {status})', { status: answer?.status || '?' }))) {
      if (latest) tellReplaced(replacedIn(before, entered, { [field]: latest[field] }))
      return
    }
    // Without a network it can't be loaded either.
    Object.assign(column, before)
    // Another template may be shown by now.
    if (template.value?.id === shown.id) await loadTemplate(shown.id)
  }

  /** Null when the column was added; else why not. */
  async function addColumn(column: NewColumn): Promise<string | null> {
    const shown = template.value
    if (!isColumnKey(column.column_key))
      return t('Key must be lowercase letters/digits/underscores, 2-60 chars, starting with a letter.')
    if (!column.column_label) return t('Label is required.')
    if (!shown) return t('Add failed')
    const isKnown = columns.value.some(({ column_key }) => column_key === column.column_key)
    const answer = await send(`${pathOf(shown)}/columns`, 'POST', { ...column })
    const failure = userApiFailure(answer, t('Add failed'))
    // A key that was free a moment ago was taken by this very request, whose first answer got lost.
    if (failure && (isKnown || answer?.status !== 409)) return failure
    // Another template may be chosen by now.
    if (selectedId.value === shown.id) await loadTemplate(shown.id)
    tell(t('Column added'), 'success')
    return null
  }

  const deleteColumn = (column: TemplateColumn) =>
    change(async () => {
      const isSure = await ask({
        title: tWith('Delete column "{name}"?', { name: column.column_label }),
        message: t('Submissions already using it will keep their data.'),
        confirm: t('Delete'),
        danger: true,
      })
      if (!isSure) return
      const answer = await send(`/aggregated-template-columns/${column.id}`, 'DELETE')
      if (!isGone(answer) && !succeeded(answer, t('Delete failed'))) return
      columns.value = columns.value.filter(({ id }) => id !== column.id)
      tell(t('Column deleted'), 'success')
    })

  const textField = (name: keyof TemplateTexts) =>
    computed({
      get: () => template.value?.[name] ?? '',
      set: (text) => void (template.value && (template.value[name] = text)),
    })
  const texts = reactive({ template_name: textField('template_name'), description: textField('description') })

  return reactive({
    texts,
    templates,
    selectedId,
    template,
    columns,
    isListLoading,
    hasFailed,
    isTemplateLoading,
    isChanging,
    isLocked,
    open,
    loadTemplates,
    loadTemplate,
    saveTemplateMeta,
    publishTemplate,
    retireTemplate,
    toggleTemplateLock,
    deleteTemplate,
    patchColumn,
    addColumn,
    deleteColumn,
  })
}

export type TemplateAdmin = ReturnType<typeof useTemplateAdmin>
