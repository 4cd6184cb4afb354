import { computed, ref, shallowRef, watch } from 'vue'
import { readSignedInUser } from '@/access/session'
import { messageOf } from '@/core/errors'
import { isOnline } from '@/core/online'
import type { AggregatedSubmission, AggregatedTemplate } from '@/db/aggregatedRecords'
import { dbGet, dbPut } from '@/db/operations'
import { STORES } from '@/db/schema'
import { createForm } from '@/frames/form/createForm'
import { t, tCount, tWith } from '@/i18n/displayLanguage'
import { enabledColumns } from '@/records/reportTemplates'
import { transmitReport } from '@/sync/reportTransmission'
import { currentTemplate, storedTemplate } from '../templateCache'
import { answerField, buildSubmission, defaultAnswer, reportFaults, type ReportValues } from './reportAnswers'
import { countLocalScreenings } from './localCounts'

export const REPORT_STEPS = ['Period', 'Fill', 'Notes', 'Review'] as const
const [PERIOD, FILL, , REVIEW] = [1, 2, 3, 4]

/** Periods are counted in UTC days, as screenings are. */
export const today = (): string => new Date().toISOString().slice(0, 10)

const emptyReport = (): ReportValues => ({
  template_id: 0,
  period_start: today(),
  period_end: today(),
  notes: '',
  answers: {},
})

/** Why the screen can't go on with the template that it was asked for. */
export type TemplateFault = 'invalid' | 'retired' | 'unavailable'

/** One report, from its template to its upload; without a screen. */
export function createReportForm() {
  const template = shallowRef<AggregatedTemplate | null>(null)
  const columns = computed(() => enabledColumns(template.value?.columns ?? []))
  const form = createForm(emptyReport, (values) => reportFaults(values, columns.value))
  const { values } = form

  const isLoading = ref(true)
  const step = ref(PERIOD)
  const isSaving = ref(false)
  const isDone = ref(false)
  const submitError = ref('')
  /** The report that was saved last, as it is stored now. */
  const saved = shallowRef<AggregatedSubmission | null>(null)
  const isCounting = ref(false)
  const countMessage = ref('')
  let isCounted = false
  watch(
    () => [values.period_start, values.period_end],
    () => {
      if (isCounted)
        countMessage.value = t('The figures were counted for another period. Calculate them again.')
    },
  )

  /** What stands there before anything is answered. */
  const defaults = () =>
    Object.fromEntries(columns.value.map((column) => [column.column_key, defaultAnswer(column)]))
  /**
   * What a half-typed report is compared with. Its period belongs to the figures, also where it was proposed: another
   * day would propose another.
   */
  const startedFrom = () => ({ answers: defaults() })

  function answerDefaults(): void {
    const isUntouched = !form.isChanged()
    for (const [key, answer] of Object.entries(defaults())) values.answers[key] ??= answer
    if (isUntouched) form.settle()
  }

  function use(next: AggregatedTemplate): void {
    template.value = next
    answerDefaults()
    isLoading.value = false
  }

  /** An empty report on the template that is shown. */
  function startAfresh(template_id = values.template_id): void {
    form.start({ template_id })
    step.value = PERIOD
    isDone.value = false
    submitError.value = countMessage.value = ''
    isCounted = false
    answerDefaults()
  }

  /** A day that was only proposed gives way to the next. */
  function followDay(): void {
    if (step.value === PERIOD && !form.isChanged()) startAfresh()
  }

  /**
   * Opens a template: what the device holds at once, then what the server has now. Asked for the same one again
   * it keeps what was typed.
   */
  async function open(id: number): Promise<TemplateFault | null> {
    if (!Number.isInteger(id) || id <= 0) {
      isLoading.value = false
      return 'invalid'
    }
    const isCurrent = () => values.template_id === id
    if (!isCurrent()) {
      template.value = null
      isLoading.value = true
      startAfresh(id)
    }
    // Whoever comes back to a report that was saved wants the next one, with today's date.
    else if (isDone.value || !form.isChanged()) startAfresh()

    const stored = await storedTemplate(id)
    if (!isCurrent()) return null
    if (stored) use(stored)
    const current = isOnline() ? await currentTemplate(id) : null
    if (!isCurrent()) return null
    isLoading.value = false
    if (current === 'retired') return 'retired'
    if (current) use(current)
    return template.value ? null : 'unavailable'
  }

  /** Fills in what the screenings on this device already say. */
  async function autofillFromScreenings(): Promise<void> {
    const { poe_code } = readSignedInUser()
    if (!poe_code || isCounting.value || !form.check('period_start', 'period_end')) return
    isCounting.value = true
    isCounted = false
    countMessage.value = ''
    try {
      const { found, counts } = await countLocalScreenings(poe_code, values.period_start, values.period_end)
      for (const [key, count] of counts)
        if (columns.value.some(({ column_key }) => column_key === key)) values.answers[key] = String(count)
      isCounted = true
      countMessage.value = tWith('Pre-filled from {records}.', {
        records: tCount(found, 'local screening record'),
      })
    } catch (error) {
      countMessage.value = tWith("Couldn't pre-fill: {reason}", { reason: messageOf(error) })
    } finally {
      isCounting.value = false
    }
  }

  async function followUpload(): Promise<void> {
    const followed = saved.value
    const stored =
      followed && (await dbGet(STORES.AGGREGATED_SUBMISSIONS, followed.client_uuid).catch(() => null))
    if (stored && saved.value === followed) saved.value = stored
  }

  async function save(): Promise<void> {
    if (isSaving.value) return
    submitError.value = ''
    if (!form.check()) {
      submitError.value = t('Some fields need attention')
      return
    }
    const user = readSignedInUser()
    if (!user.id) submitError.value = t('Session expired. Log in again.')
    // The server files a report under its point of entry; without one it would wait here for good.
    else if (!user.poe_code)
      submitError.value = t('Your account has no point of entry, so it cannot submit reports.')
    if (submitError.value) return

    isSaving.value = true
    const submission = buildSubmission({ ...user, id: user.id! }, template.value!, values)
    try {
      await dbPut(STORES.AGGREGATED_SUBMISSIONS, submission, 'strict')
    } catch (error) {
      submitError.value = `${t("Couldn't save:")} ${messageOf(error)}`
      return
    } finally {
      isSaving.value = false
    }
    form.settle()
    saved.value = submission
    isDone.value = true
    if (!isOnline()) return
    await transmitReport(submission.client_uuid)
    await followUpload()
  }

  /** The main button. False when something has to be mended first. */
  async function goOn(): Promise<boolean> {
    if (step.value === REVIEW) {
      await save()
      return !submitError.value
    }
    const period = ['period_start', 'period_end']
    const checked = {
      [PERIOD]: period,
      [FILL]: columns.value.map(({ column_key }) => answerField(column_key)),
    }[step.value]
    if (checked?.length && !form.check(...checked)) return false
    step.value += 1
    return true
  }

  return {
    ...form,
    startedFrom,
    template,
    columns,
    isLoading,
    step,
    isSaving,
    isDone,
    submitError,
    saved,
    isCounting,
    countMessage,
    open,
    followUpload,
    startAfresh,
    followDay,
    autofillFromScreenings,
    goOn,
  }
}

export type ReportForm = ReturnType<typeof createReportForm>
