/*
 * Serves the report templates of a country and lets its national administrators create, edit,
 * publish, retire, lock and delete them and their columns. Reading routes identify the account by
 * the user_id in the query and narrow what it sees by country and status. Apart from creation,
 * which has no template yet, the writing routes first await `change`, which yields either a
 * refusal to return at once or the account, template and body to work with. Deletion sets
 * deleted_at and keeps the row.
 */
import type { Context } from 'hono'
import { isNationalAdmin } from '@/access/roles'
import { isFlagSet } from '@/core/text'
import { isColumnKey, isRequired, isTemplateCode } from '@/records/reportTemplates'
import { accountsOf, type Account } from '../accounts'
import { accepted, bodyOf, invalid, refused } from '../answers'
import { flag, list, number, readFields, text } from '../domain/fields'
import {
  addColumn,
  addTemplate,
  columnsOf,
  heldColumn,
  heldTemplate,
  templateItem,
  templatesOf,
  writeColumn,
  writeTemplate,
  type StoredColumn,
  type StoredTemplate,
} from '../domain/reportTemplates'
import type { Resource } from '../resource'
import { now } from '../times'
import { aggregatedOf } from './aggregated'

/**
 * Adding and editing a column both read the body through this table, so a field added here becomes
 * writable in both routes.
 */
const COLUMN_FIELDS = {
  column_label: text,
  category: text,
  data_type: text,
  is_required: flag,
  is_enabled: flag,
  min_value: number,
  max_value: number,
  // Choices are turned into strings one by one, so a sent list of 1 and 2 is kept as '1' and '2'.
  select_options: (value: unknown) => list(value).map(String),
  help_text: text,
  placeholder: text,
  dashboard_visible: flag,
  report_visible: flag,
  aggregation_fn: text,
}

const NO_CHOICES = { is_required: ['A drop-down without choices cannot be required.'] }
/**
 * Compares the stored flag with what isRequired makes of the whole column. The two differ when the
 * flag is set but the column cannot be demanded, as with a drop-down that offers no choices:
 * officers could never fill it in.
 */
const isUnanswerable = (column: Parameters<typeof isRequired>[0]) =>
  isFlagSet(column.is_required) && !isRequired(column)

/** The report templates of a country: everybody there reads what is published, its administrators all of them. */
export const aggregatedTemplates: Resource = (api, { database }) => {
  // An unknown id and an inactive account both come out as undefined, so callers need just one
  // check.
  const askedBy = (userId: unknown) => {
    const account = accountsOf(database).get(Number(userId))
    return account?.is_active ? account : undefined
  }
  const withColumns = (template: StoredTemplate) => ({
    ...templateItem(database, template),
    columns: columnsOf(database, template.id),
  })
  // Leaves out deleted templates for every caller. Without a status the remaining templates of the
  // country all pass, which the check for duplicate codes relies on.
  const templatesFor = ({ country_code }: Account, status = '') =>
    templatesOf(database)
      .where('country_code', country_code)
      .filter((template) => !template.deleted_at && (!status || template.status === status))

  api.get('/aggregated-templates/published', (c) => {
    const reader = askedBy(c.req.query('user_id'))
    if (!reader) return refused(c, 401, 'No active account has this user id.')
    return accepted(c, templatesFor(reader, 'PUBLISHED').map(withColumns))
  })

  api.get('/aggregated-templates', (c) => {
    const reader = askedBy(c.req.query('user_id'))
    if (!reader) return refused(c, 401, 'No active account has this user id.')
    // A reader who is not a national administrator gets the published templates whatever status
    // the query names; an administrator who names none gets them all.
    const status = isNationalAdmin(reader) ? c.req.query('status') : 'PUBLISHED'
    const toItem = isFlagSet(c.req.query('include_columns'))
      ? withColumns
      : (template: StoredTemplate) => templateItem(database, template)
    return accepted(c, templatesFor(reader, status).map(toItem))
  })

  api.get('/aggregated-templates/:id', (c) => {
    const reader = askedBy(c.req.query('user_id'))
    if (!reader) return refused(c, 401, 'No active account has this user id.')
    const template = heldTemplate(database, Number(c.req.param('id')))
    // An unknown id, another country's template and one the reader may not see yet share the same
    // 404, so the answer does not tell them apart.
    const isShown = template?.status === 'PUBLISHED' || isNationalAdmin(reader)
    if (!template || !isShown || template.country_code !== reader.country_code)
      return refused(c, 404, 'There is no such template.')
    return accepted(c, {
      template: templateItem(database, template),
      columns: columnsOf(database, template.id),
    })
  })

  /** What an administrator's request is about; else the refusal. */
  async function change(c: Context, find: () => StoredTemplate | undefined, { evenLocked = false } = {}) {
    // The checks go from the person to the template to its lock: 403, then 404, then 423. The
    // template is found through the passed function once the account has been accepted, which lets
    // template routes and column routes share these steps. A caller must return `refusal` when it
    // is set, since the other values are missing then.
    const body = await bodyOf(c)
    // The query's user_id serves when the body has none.
    const account = askedBy(body.user_id ?? c.req.query('user_id'))
    if (!account || !isNationalAdmin(account))
      return { refusal: refused(c, 403, 'Only a national administrator may change templates.') }
    const template = find()
    if (!template || template.country_code !== account.country_code)
      return { refusal: refused(c, 404, 'There is no such template.') }
    // The lock protects the content: renaming the template and adding, editing or deleting columns
    // stop here. Publishing, retiring, locking and deleting the template pass evenLocked and go
    // on.
    if (isFlagSet(template.locked) && !evenLocked)
      return { refusal: refused(c, 423, 'The template is locked against edits.') }
    return { account, template, body }
  }
  // Returns a function instead of the template, so that the lookup waits until `change` asks for
  // it.
  const named = (c: Context) => () => heldTemplate(database, Number(c.req.param('id')))

  api.post('/aggregated-templates', async (c) => {
    const body = await bodyOf(c)
    const account = askedBy(body.user_id)
    if (!account || !isNationalAdmin(account))
      return refused(c, 403, 'Only a national administrator may change templates.')
    const template_name = text(body.template_name)
    const template_code = text(body.template_code)
    if (!template_name || !template_code || !isTemplateCode(template_code))
      return invalid(c, { template_code: ['A template needs a name and a code.'] })
    // Codes are unique within a country, whatever the template's status. Deleted templates are not
    // counted, so their codes can be used again.
    if (templatesFor(account).some((template) => template.template_code === template_code))
      return invalid(c, { template_code: [`There is a template with the code ${template_code} already.`] })
    const template = addTemplate(database, {
      country_code: account.country_code!,
      template_name,
      template_code,
      description: text(body.description),
      reporting_frequency: text(body.reporting_frequency) ?? 'WEEKLY',
      colour: text(body.colour),
    })
    return accepted(c, templateItem(database, template), 'Template created.')
  })

  api.patch('/aggregated-templates/:id', async (c) => {
    const { refusal, template, body } = await change(c, named(c))
    if (refusal) return refusal
    const template_name = text(body.template_name)
    if (!template_name) return invalid(c, { template_name: ['The template needs a name.'] })
    // Name and description are both written from this request, not merged with the stored ones;
    // the rest of the template is carried over by the spread.
    const changed = writeTemplate(database, {
      ...template,
      template_name,
      description: text(body.description),
    })
    return accepted(c, templateItem(database, changed), 'Template stored.')
  })

  api.post('/aggregated-templates/:id/publish', async (c) => {
    const { refusal, template } = await change(c, named(c), { evenLocked: true })
    if (refusal) return refusal
    // Without this check officers could be offered a published report with nothing to fill in.
    if (!templateItem(database, template).columns_enabled)
      return refused(c, 422, 'A template needs at least one enabled column.')
    // Published anew it is another edition: the reports on the one before stay recognisable.
    const version = template.version + (template.status === 'RETIRED' ? 1 : 0)
    // A template retired at version 3 comes back as version 4, while one in another status keeps
    // its number. is_active is written together with status here and on retiring, so the two stay
    // in step.
    const changed = writeTemplate(database, { ...template, version, status: 'PUBLISHED', is_active: 1 })
    return accepted(c, templateItem(database, changed), 'Template published.')
  })

  api.post('/aggregated-templates/:id/retire', async (c) => {
    const { refusal, template } = await change(c, named(c), { evenLocked: true })
    if (refusal) return refusal
    // This holds for the default template even when it is locked or has no reports; deletion has
    // the same rule.
    if (isFlagSet(template.is_default)) return refused(c, 422, 'The default template cannot be retired.')
    const changed = writeTemplate(database, { ...template, status: 'RETIRED', is_active: 0 })
    return accepted(c, templateItem(database, changed), 'Template retired.')
  })

  api.post('/aggregated-templates/:id/lock', async (c) => {
    // evenLocked is indispensable here: without it a locked template would be refused before the
    // unlocking below could be reached.
    const { refusal, account, template, body } = await change(c, named(c), { evenLocked: true })
    if (refusal) return refusal
    // Unlocking clears the officer and the time along with the flag, so no trace of the former
    // lock stays on the row.
    const lock = body.unlock
      ? { locked: 0, locked_by_user_id: null, locked_at: null }
      : { locked: 1, locked_by_user_id: account.id, locked_at: now() }
    return accepted(c, templateItem(database, writeTemplate(database, { ...template, ...lock })))
  })

  api.delete('/aggregated-templates/:id', async (c) => {
    const { refusal, template, body } = await change(c, named(c), { evenLocked: true })
    if (refusal) return refusal
    if (isFlagSet(template.is_default)) return refused(c, 422, 'The default template cannot be deleted.')
    // Reports already submitted on the template call for an explicit confirmation. The 409 carries
    // their number, so a client can show it and repeat the request with the confirm word; with no
    // reports the word is not needed.
    const submissions_count = aggregatedOf(database).where('template_id', template.id).length
    if (submissions_count && body.confirm !== 'DELETE_WITH_SUBMISSIONS')
      return refused(c, 409, 'Reports were submitted on this template.', { submissions_count })
    // The submitted reports are not touched and keep their template_id, which still points to an
    // existing row.
    writeTemplate(database, { ...template, deleted_at: now() })
    return accepted(c, { id: template.id }, 'Template deleted')
  })

  api.post('/aggregated-templates/:id/columns', async (c) => {
    const { refusal, template, body } = await change(c, named(c))
    if (refusal) return refusal
    const column_key = text(body.column_key) ?? ''
    // The label is taken apart from the other fields because it is mandatory and is passed on by
    // itself below.
    const { column_label, ...fields } = readFields(COLUMN_FIELDS, body)
    if (!isColumnKey(column_key) || !column_label)
      return invalid(c, { column_key: ['A column needs a key and a label.'] })
    if (columnsOf(database, template.id).some((column) => column.column_key === column_key))
      return refused(c, 409, `The template has a column with the key ${column_key} already.`)
    // INTEGER and 0 stand in for a type and a required flag that were not sent; `fields` is spread
    // last, so sent values win. The cast is needed because this is only part of a column, put
    // together for the check.
    if (isUnanswerable({ data_type: 'INTEGER', is_required: 0, ...fields } as StoredColumn))
      return invalid(c, NO_CHOICES)
    // Null values are dropped, so addColumn receives just the fields that carry something. The
    // test is strictly for null: a min_value of 0 or an empty list of choices stays in.
    const given = Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null))
    return accepted(
      c,
      addColumn(database, template.id, { ...given, column_key, column_label }),
      'Column added.',
    )
  })

  const columnNamed = (c: Context) => heldColumn(database, Number(c.req.param('id')))
  // Column routes carry the column's id, so country and lock are checked on the template the
  // column belongs to. An unknown column leads to template id 0, and when no template is found
  // there `change` answers with its 404.
  const itsTemplate = (c: Context) => () => heldTemplate(database, columnNamed(c)?.template_id ?? 0)

  api.patch('/aggregated-template-columns/:id', async (c) => {
    const { refusal, body } = await change(c, itsTemplate(c))
    if (refusal) return refusal
    // The `!` holds because `change` has just reached the template through this same column.
    const column = columnNamed(c)!
    const changes = readFields(COLUMN_FIELDS, body)
    // The strict comparison refuses a label that was read as null but lets an undefined one pass,
    // so a request can change other fields alone.
    if (changes.column_label === null) return invalid(c, { column_label: ['The column needs a label.'] })
    // Other settings of a core column, such as its label or help text, may still change.
    if (isFlagSet(column.is_core) && changes.is_enabled === 0)
      return refused(c, 422, 'A core column cannot be switched off.')
    const changed = { ...column, ...changes } as typeof column
    // Refuses just the change that makes a column unanswerable. One that was in that state before
    // can still be edited, for example to correct its label or to add the choices it lacks.
    if (isUnanswerable(changed) && !isUnanswerable(column)) return invalid(c, NO_CHOICES)
    writeColumn(database, changed)
    return accepted(c, changed, 'Column stored.')
  })

  api.delete('/aggregated-template-columns/:id', async (c) => {
    const { refusal } = await change(c, itsTemplate(c))
    if (refusal) return refusal
    // Found again after `change` has accepted the request, because `change` returns the template
    // and not the column.
    const column = columnNamed(c)!
    if (isFlagSet(column.is_core)) return refused(c, 422, 'A core column cannot be deleted.')
    writeColumn(database, { ...column, deleted_at: now() })
    return accepted(c, { id: column.id }, 'Column deleted')
  })
}
