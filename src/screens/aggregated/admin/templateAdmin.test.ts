import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { accountsOf } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import {
  addColumn,
  addTemplate,
  columnsOf,
  heldTemplate,
  writeTemplate,
} from '@server/domain/reportTemplates'
import { emptyColumn } from '../newColumn'
import { useTemplateAdmin } from './useTemplateAdmin'

const dataDir = mkdtempSync(join(tmpdir(), 'templates-'))
let server: RunningServer
let signedIn: object

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  signedIn = accountsOf(server.database).where('username', 'national_admin')[0]!
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
})
beforeEach(() => server.controls!.reset())
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})

let made = 0
/** A published template with four questions, open in the administration. `answers` are those to its questions. */
async function opened(answers: boolean[] = [], fields: object = {}) {
  const { id } = addTemplate(server.database, {
    country_code: 'QL',
    template_code: `TALLY_${(made += 1)}`,
    template_name: `Tally ${made}`,
    status: 'PUBLISHED',
    ...fields,
  })
  for (const column_key of ['total_screened', 'buses', 'lorries', 'ferries'])
    addColumn(server.database, id, { column_key, column_label: column_key })
  const asked: string[] = []
  const told: string[] = []
  const replaced: unknown[] = []
  const admin = useTemplateAdmin({
    tell: (message) => told.push(message),
    ask: async ({ title }) => {
      asked.push(title)
      return answers.shift() ?? false
    },
    tellReplaced: (entries) => entries && replaced.push(entries),
    isAdmin: () => true,
  })
  await admin.open(id)
  const held = () => heldTemplate(server.database, id)
  const keys = () => columnsOf(server.database, id).map(({ column_key }) => column_key)
  return { id, admin, asked, told, replaced, held, keys }
}
const changes = () =>
  server.controls!.requests('/aggregated-template').filter(({ method }) => method !== 'GET')
const report = (template_id: number) =>
  fetch(`${server.address}/api/aggregated`, {
    method: 'POST',
    body: JSON.stringify({
      client_uuid: crypto.randomUUID(),
      period_start: '2026-03-01 00:00:00',
      period_end: '2026-03-01 23:59:59',
      template_id,
    }),
  })

it('deletes a template on which reports were made only after a second yes', async () => {
  const { id, admin, asked, held } = await opened([true, false, true, true])
  await report(id)
  await admin.deleteTemplate()
  expect(asked).toEqual(['Delete "Tally 1" permanently?', '"Tally 1" has 1 submission on record.'])
  expect([held()?.status, admin.template?.id]).toEqual(['PUBLISHED', id])
  await admin.deleteTemplate()
  expect(held()).toBeUndefined()
  expect(admin.template?.template_code).toBe('WHO_BASELINE_POE_V1')
})

it('takes nothing away from the points of entry that was not confirmed, or must stay', async () => {
  const { admin, keys, held } = await opened()
  await admin.deleteTemplate()
  await admin.retireTemplate()
  await admin.deleteColumn(admin.columns[1]!)
  expect([held()?.status, keys().length, changes()]).toEqual(['PUBLISHED', 4, []])
  const baseline = await opened([true], { is_default: 1 })
  await baseline.admin.deleteTemplate()
  expect([baseline.told, baseline.asked]).toEqual([['The default template cannot be deleted.'], []])
})

it('changes nothing of a locked template, also when a colleague has locked it since', async () => {
  const mine = await opened()
  const theirs = await opened()
  await theirs.admin.open(mine.id)
  await theirs.admin.toggleTemplateLock()
  await mine.admin.patchColumn(mine.admin.columns[1]!, 'is_enabled', 0)
  expect(mine.told).toEqual(['The template is locked against edits.'])
  expect([mine.admin.isLocked, mine.admin.columns[1]?.is_enabled]).toEqual([true, 1])
  server.controls!.reset()
  await mine.admin.patchColumn(mine.admin.columns[1]!, 'is_enabled', 0)
  await mine.admin.saveTemplateMeta()
  expect(changes()).toEqual([])
})

it('sends changes to the template that is shown, though another one failed to open', async () => {
  const other = await opened()
  const { id, admin, held } = await opened([true])
  server.controls!.disturb({ path: `/aggregated-templates/${other.id}`, status: 500 })
  await admin.loadTemplate(other.id)
  expect([admin.selectedId, admin.template?.id]).toEqual([id, id])
  await admin.retireTemplate()
  expect([held()?.status, other.held()?.status]).toEqual(['RETIRED', 'PUBLISHED'])
})

it('stays with the template that was chosen while a column was on its way', async () => {
  const other = await opened()
  const { admin } = await opened()
  const adding = admin.addColumn({ ...emptyColumn(), column_key: 'bicycles', column_label: 'Bicycles' })
  await admin.loadTemplate(other.id)
  expect([await adding, admin.template?.id]).toEqual([null, other.id])
})

it('changes the one text that was changed, and sends nothing where a field was only left', async () => {
  const mine = await opened()
  const theirs = await opened()
  await theirs.admin.open(mine.id)
  const [template, column] = [mine.admin.template!, mine.admin.columns[1]!]
  Object.assign(theirs.admin.template!, { template_name: 'Weekly tally', description: 'Theirs' })
  await theirs.admin.saveTemplateMeta()
  await theirs.admin.patchColumn(theirs.admin.columns[1]!, 'column_label', 'Coaches')

  server.controls!.reset()
  await mine.admin.saveTemplateMeta()
  await mine.admin.patchColumn(column, 'column_label', 'buses')
  expect([changes(), mine.held()?.template_name]).toEqual([[], 'Weekly tally'])

  template.description = 'Mine'
  await mine.admin.saveTemplateMeta()
  await mine.admin.patchColumn(column, 'column_label', 'Omnibuses')
  expect(mine.held()).toMatchObject({ template_name: 'Weekly tally', description: 'Mine' })
  expect(mine.admin.template?.template_name).toBe('Weekly tally')
  expect(mine.admin.templates.find(({ id }) => id === mine.id)?.template_name).toBe('Weekly tally')
  expect(mine.replaced).toEqual([{ description: 'Theirs' }, { column_label: 'Coaches' }])
})

it('shows a question as it was when its change did not arrive, and takes the same change again', async () => {
  const { id, admin, keys } = await opened()
  const column = admin.columns[1]!
  server.controls!.disturb({ path: '/aggregated-template', drop: 'before', times: 9 })
  await admin.patchColumn(column, 'is_enabled', 0)
  expect(column.is_enabled).toBe(1)
  server.controls!.reset()
  await admin.patchColumn(column, 'is_enabled', 0)
  expect(columnsOf(server.database, id)[keys().indexOf('buses')]?.is_enabled).toBe(0)
})

it('leaves a changed question in its place', async () => {
  const { id, admin, keys } = await opened()
  await admin.patchColumn(admin.columns[1]!, 'column_label', 'Coaches')
  await admin.loadTemplate(id)
  expect(admin.columns.map(({ column_label }) => column_label)).toEqual([
    'total_screened',
    'Coaches',
    'lorries',
    'ferries',
  ])
  expect(keys()).toEqual(['total_screened', 'buses', 'lorries', 'ferries'])
})

it('does a thing once and calls it done though the answer got lost', async () => {
  const { admin, told, held, keys } = await opened([true, true])
  const lose = (path: string) => server.controls!.disturb({ path, drop: 'after' })
  lose('/columns')
  const added = { ...emptyColumn(), column_key: 'bicycles', column_label: 'Bicycles' }
  expect(await admin.addColumn(added)).toBeNull()
  expect(await admin.addColumn(added)).toMatch(/already/)
  lose('/aggregated-template-columns')
  await admin.deleteColumn(admin.columns[1]!)
  expect(keys()).toEqual(['total_screened', 'lorries', 'ferries', 'bicycles'])
  lose('/aggregated-templates')
  await admin.deleteTemplate()
  expect(held()).toBeUndefined()
  expect(told).toEqual(['Column added', 'Column deleted', 'Template deleted'])
})

it('requires no answer to a drop-down without choices', async () => {
  const { admin } = await opened()
  const choice = { ...emptyColumn(), column_key: 'network', column_label: 'Network', data_type: 'SELECT' }
  expect(await admin.addColumn({ ...choice, is_required: true })).not.toBeNull()
  expect(await admin.addColumn(choice)).toBeNull()
})

it('changes and deletes no template that has got the number of the one that was seen', async () => {
  const { id, admin, asked, held } = await opened([true])
  writeTemplate(server.database, { ...held()!, template_code: 'ANOTHER', template_name: 'Another' })
  await admin.deleteTemplate()
  admin.texts.template_name = 'Tally of buses'
  await admin.saveTemplateMeta()
  expect([asked, heldTemplate(server.database, id)?.template_name]).toEqual([[], 'Another'])
})
