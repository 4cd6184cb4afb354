import { listedIn } from '@/core/http'
import type { AggregatedTemplate } from '@/db/aggregatedRecords'
import { t } from '@/i18n/displayLanguage'
import { userApiFailure, userApiRequest, type UserApiAnswer } from '@/services/userApi'
import { templateCountry } from '../templateCache'
import { columnBody, type TemplateDraft, type WizardColumn } from './templateDraft'

export type Finish =
  | { kind: 'done' }
  /** The same again goes on from where this one stopped. */
  | { kind: 'stopped'; why: string }
  /** The server has the template without these columns. */
  | { kind: 'incomplete'; missing: string[] }
  | { kind: 'unpublished'; why: string }

const PATH = '/aggregated-templates'
const isAccepted = (answer: UserApiAnswer | null) => !userApiFailure(answer, 'failed')
const stopped = (): Finish => ({
  kind: 'stopped',
  why: t('The server does not answer. Nothing that you entered is lost: try again to go on.'),
})

/** The template that a request has made though its answer never came: in all like the draft, and still empty. */
async function findCreated({ template_code, template_name, description }: TemplateDraft) {
  const country = encodeURIComponent(templateCountry())
  const answer = await userApiRequest(`${PATH}?country_code=${country}`)
  return listedIn<AggregatedTemplate>(answer)?.items.find(
    (template) =>
      template.template_code === template_code.trim() &&
      template.template_name === template_name.trim() &&
      (template.description ?? '') === description.trim() &&
      template.status === 'DRAFT' &&
      !template.columns_total,
  )?.id
}

/** Null when the draft has its number on the server now. */
async function create(draft: TemplateDraft): Promise<Finish | null> {
  const { template_name, template_code, description, reporting_frequency, icon, colour } = draft
  const answer = await userApiRequest<{ id?: number }>(PATH, {
    method: 'POST',
    isRepeatable: true,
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
  draft.id = (isAccepted(answer) && answer?.body?.data?.id) || (await findCreated(draft)) || null
  if (draft.id) return null
  if (answer && !answer.body) return stopped()
  return { kind: 'stopped', why: answer?.body?.message || t('Could not create template') }
}

async function addColumns(
  path: string,
  columns: readonly WizardColumn[],
  isWanted: () => boolean,
): Promise<Finish | null> {
  const missing: string[] = []
  for (const column of columns) {
    if (!isWanted()) return stopped()
    const answer = await userApiRequest(`${path}/columns`, {
      method: 'POST',
      isRepeatable: true,
      body: columnBody(column),
    })
    if (!answer?.body) return stopped()
    // 409: it arrived before.
    if (answer.status === 409 || isAccepted(answer)) continue
    console.warn('[Wizard] add column failed', column.column_key, answer.body)
    missing.push(column.column_label)
  }
  return missing.length ? { kind: 'incomplete', missing } : null
}

async function publish(path: string): Promise<Finish> {
  const answer = await userApiRequest(`${path}/publish`, { method: 'POST', body: {}, isRepeatable: true })
  if (isAccepted(answer)) return { kind: 'done' }
  const now = await userApiRequest<{ template?: AggregatedTemplate }>(path)
  if (now?.body?.data?.template?.status === 'PUBLISHED') return { kind: 'done' }
  if (!answer?.body && !now?.body) return stopped()
  return { kind: 'unpublished', why: answer?.body?.message || 'server' }
}

interface Wish {
  isPublished: boolean
  /** Off when the administrator has given the template up meanwhile: what is there by then stays a draft. */
  isWanted: () => boolean
}

/**
 * Makes the template on the server, column by column. Whatever answer gets lost on the way, it is found out what
 * the server holds before anything counts as failed, and nothing is made twice.
 */
export async function createTemplate(
  draft: TemplateDraft,
  columns: readonly WizardColumn[],
  { isPublished, isWanted }: Wish,
): Promise<Finish> {
  const failed = draft.id ? null : await create(draft)
  if (failed) return failed
  const path = `${PATH}/${draft.id}`
  const asked = columns.filter(({ is_enabled, is_core }) => is_enabled || is_core)
  // An incomplete form must not reach the points of entry.
  const unfinished = await addColumns(path, asked, isWanted)
  if (unfinished) return unfinished
  if (!isPublished) return { kind: 'done' }
  return isWanted() ? publish(path) : stopped()
}
