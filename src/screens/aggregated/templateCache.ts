import { countryOf } from '@/access/scope'
import { readSignedInUser } from '@/access/session'
import { APP_CONFIG } from '@/core/appConfig'
import { listedIn, requestJson } from '@/core/http'
import { readText, writeText } from '@/core/storage'
import { isFlagSet } from '@/core/text'
import type { AggregatedTemplate, CachedTemplate, TemplateColumn } from '@/db/aggregatedRecords'
import { dbGet, dbPut, dbReplaceAll } from '@/db/operations'
import { STORES } from '@/db/schema'

const LAST_SYNC_KEY = 'agg_hub_last_sync'
export const readLastTemplateSync = (): string | null => readText(LAST_SYNC_KEY)

/** The country whose templates count for the signed-in user. */
export const templateCountry = (): string => countryOf(readSignedInUser())

const asFlag = (value: unknown) => (isFlagSet(value) ? 1 : 0)

const cachedTemplate = (template: AggregatedTemplate): CachedTemplate => ({
  id: template.id,
  country_code: template.country_code,
  template_code: template.template_code,
  template_name: template.template_name,
  description: template.description,
  version: template.version,
  status: template.status,
  is_default: asFlag(template.is_default),
  is_active: asFlag(template.is_active),
  reporting_frequency: template.reporting_frequency,
  icon: template.icon,
  colour: template.colour,
  columns_total: template.columns_total,
  columns_enabled: template.columns_enabled,
  columns: template.columns ?? [],
  cached_at: new Date().toISOString(),
})

/**
 * Replaces the country's templates on this device with what the server publishes. Gives their number; "refused"
 * when the server answered otherwise, "failed" when it did not or they could not be stored.
 */
export async function syncPublishedTemplates(): Promise<number | 'refused' | 'failed'> {
  const country = templateCountry()
  const result = await requestJson('/aggregated-templates/published', {
    query: { user_id: readSignedInUser().id, country_code: country },
    timeoutMs: APP_CONFIG.SYNC_TIMEOUT_MS,
  })
  if (result.failure) return 'failed'
  const listed = listedIn<AggregatedTemplate>(result)
  if (!listed) return 'refused'
  const templates = listed.items.map(cachedTemplate)
  try {
    await dbReplaceAll(STORES.AGGREGATED_TEMPLATES_CACHE, 'country_code', country, templates)
  } catch {
    return 'failed'
  }
  writeText(LAST_SYNC_KEY, new Date().toISOString())
  return templates.length
}

export const storedTemplate = (id: number): Promise<CachedTemplate | null> =>
  dbGet(STORES.AGGREGATED_TEMPLATES_CACHE, id).catch(() => null)

/** The template as the server has it now; null when it can't be asked. */
export async function currentTemplate(id: number): Promise<CachedTemplate | 'retired' | null> {
  const { status, ok, body } = await requestJson<{
    template?: AggregatedTemplate
    columns?: TemplateColumn[]
  }>(`/aggregated-templates/${id}`, { query: { user_id: readSignedInUser().id } })
  // A network's own page may say 404 too.
  if (status === 404 && body) return 'retired'
  const { template, columns = [] } = body?.data ?? {}
  if (!ok || body?.success !== true || !template) return null
  const current = { ...template, columns, cached_at: new Date().toISOString() }
  await dbPut(STORES.AGGREGATED_TEMPLATES_CACHE, current).catch(() => {})
  return current
}
