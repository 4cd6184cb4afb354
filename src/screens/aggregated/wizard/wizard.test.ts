import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { accountsOf } from '@server/accounts'
import { startServer, type RunningServer } from '@server/app'
import { columnsOf, templatesOf } from '@server/domain/reportTemplates'
import type { TemplateColumn } from '@/db/aggregatedRecords'
import {
  blankPresetColumns,
  deriveTemplateCode,
  emptyDraft,
  limitFault,
  toWizardColumn,
  type StartingPoint,
} from './templateDraft'
import { useTemplateWizard } from './useTemplateWizard'
import { wizardAdvice, type WizardStep } from './wizardAdvice'

describe('the code of a template', () => {
  it.each([
    ['Weekly VHF Surveillance', 'WEEKLY_VHF_SURVEILLANCE_V1'],
    [' a  --  b ', 'A_B_V1'],
    ['é!', '_V1'],
    ['x'.repeat(70), `${'X'.repeat(54)}_V1`],
    ['', ''],
  ])('of %j is %j', (name, code) => expect(deriveTemplateCode(name)).toBe(code))
})

it('takes over the limits of a copied column, also from a server that writes decimals as text', () => {
  const limitsOf = (min_value: string, max_value: string) =>
    toWizardColumn({ min_value, max_value } as unknown as TemplateColumn)
  expect(limitFault(limitsOf('0.0000', '100.0000'))).toBeUndefined()
  expect(limitsOf('0.0000', '')).toMatchObject({ min_value: '0', max_value: '' })
})

describe('the suggestions', () => {
  it.each<[WizardStep, object, string[]]>([
    ['purpose', {}, ['Name your report', 'Add a description']],
    [
      'purpose',
      { template_name: 'Cholera count', description: 'Each cluster at the border, by day.' },
      ['Consider EVENT frequency', 'Consider DAILY frequency', 'IHR Tier 1/2 disease detected'],
    ],
    ['start', { reporting_frequency: 'WEEKLY', preset: 'BLANK' }, []],
    ['columns', { reporting_frequency: 'EVENT' }, []],
    ['publish', { preset: 'CLONE' }, ['Publishing propagates instantly', 'This is a clone']],
  ])('for the step %s of %o', (step, fields, titles) => {
    const found = wizardAdvice(step, { ...emptyDraft(), ...fields }, blankPresetColumns())
    expect(found.map(({ title }) => title)).toEqual(titles)
  })
})

describe('the finish', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'wizard-'))
  let server: RunningServer
  beforeAll(async () => {
    server = await startServer({ dataDir, testControls: true })
    const admin = accountsOf(server.database).where('username', 'national_admin')[0]
    vi.stubGlobal('SERVER_URL', `${server.address}/api`)
    vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(admin) })
  })
  beforeEach(() => server.controls!.reset())
  afterAll(async () => {
    await server.close()
    rmSync(dataDir, { recursive: true })
  })

  let made = 0
  async function begin(preset: StartingPoint = 'BLANK') {
    const told: string[] = []
    const left: string[] = []
    const wizard = useTemplateWizard({
      tell: (message) => told.push(message),
      explain: (...texts) => told.push(texts.join(': ')),
      leaveFor: (path) => left.push(path),
    })
    wizard.draft.template_name = `Counts ${(made += 1)}`
    await wizard.applyPreset(preset)
    const held = () => {
      const found = templatesOf(server.database).where('template_code', wizard.draft.template_code)
      return found.map(({ id, status }) => ({ id, status, columns: columnsOf(server.database, id) }))
    }
    return { wizard, told, left, held }
  }
  const PUBLISHED = [{ status: 'PUBLISHED', columns: { length: 5 } }]

  it.each(['/aggregated-templates', '/columns', '/publish'])(
    'makes one whole template, by a double tap and although an answer from %s got lost',
    async (path) => {
      const { wizard, told, left, held } = await begin()
      server.controls!.disturb({ path, method: 'POST', drop: 'after' })
      await Promise.all([wizard.publishNewTemplate(true), wizard.publishNewTemplate(true)])
      expect([told, left]).toEqual([['Published to all POEs'], ['/aggregated-data']])
      expect(held()).toMatchObject(PUBLISHED)
    },
  )

  it('goes on where it stopped when the network was gone', async () => {
    const { wizard, left, held } = await begin()
    for (const path of ['/aggregated-templates', '/columns']) {
      server.controls!.disturb({ path, drop: 'after', times: 99 })
      await wizard.publishNewTemplate(true)
      expect([wizard.finishError, left]).toEqual([expect.stringMatching(/^The server does not answer/), []])
      server.controls!.reset()
    }
    await wizard.publishNewTemplate(true)
    expect(held()).toMatchObject(PUBLISHED)
  })

  it('never publishes a form that lacks a column, and names it', async () => {
    const { wizard, told, left, held } = await begin()
    server.controls!.disturb({ path: '/columns', status: 422 })
    await wizard.publishNewTemplate(true)
    const [draft] = held()
    expect(draft).toMatchObject({ status: 'DRAFT', columns: { length: 4 } })
    expect(told).toEqual([expect.stringMatching(/without 1 column: Missing: Total screened\./)])
    expect(left).toEqual([`/admin/aggregated-templates?template=${draft!.id}`])
  })

  it('stays where it is when nothing was created', async () => {
    const { wizard, left, held } = await begin()
    server.controls!.disturb({ path: '/aggregated-templates', method: 'POST', status: 422 })
    await wizard.publishNewTemplate(false)
    expect([wizard.finishError, left, held()]).toEqual(['Refused by a test', [], []])
  })

  it('stops when the administrator gives the template up meanwhile', async () => {
    const { wizard, told, left } = await begin()
    server.controls!.disturb({ path: '/columns', delayMs: 50 })
    const finish = wizard.publishNewTemplate(true)
    await vi.waitFor(() => expect(server.controls!.requests('/columns')).toHaveLength(1))
    wizard.startAfresh()
    await finish
    expect([told, left, wizard.draft.id]).toEqual([[], [], null])
    expect(server.controls!.requests('/publish')).toEqual([])
  })

  it('copies a drop-down with its choices', async () => {
    const { wizard, held } = await begin('WHO')
    await wizard.publishNewTemplate(false)
    const network = held()[0]?.columns.find(({ column_key }) => column_key === 'network_quality')
    expect(network?.select_options).toEqual(['Good', 'Comes and goes', 'None'])
  })
})
