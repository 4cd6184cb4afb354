// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { blankPresetColumns, deriveTemplateCode, emptyDraft } from './templateDraft'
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
  const sent: string[] = []
  let refuses: (path: string) => boolean
  beforeEach(() => {
    sent.length = 0
    refuses = () => false
    globalThis.SERVER_URL = 'https://server.test/api'
    sessionStorage.setItem('AUTH_DATA', '{"id":5,"role_key":"NATIONAL_ADMIN","country_code":"QL"}')
    vi.stubGlobal(
      'fetch',
      vi.fn(async (address: string) => {
        const path = new URL(address).pathname.replace('/api/aggregated-templates', '')
        sent.push(path)
        return refuses(path)
          ? Response.json({ success: false, message: 'No.' }, { status: 500 })
          : Response.json({ success: true, data: { id: 7 } })
      }),
    )
  })

  async function finish(isPublished: boolean) {
    const tell = vi.fn()
    const leaveFor = vi.fn()
    const wizard = useTemplateWizard({ tell, leaveFor })
    wizard.draft.template_name = 'Weekly counts'
    await wizard.applyPreset('BLANK')
    await Promise.all([wizard.publishNewTemplate(isPublished), wizard.publishNewTemplate(isPublished)])
    return { wizard, told: tell.mock.lastCall?.[0] as string, left: leaveFor.mock.lastCall?.[0] as string }
  }

  it('creates the template once, adds its columns and publishes it', async () => {
    expect(await finish(true)).toMatchObject({ told: 'Published to all POEs', left: '/aggregated-data' })
    expect(sent).toEqual(['', ...Array<string>(5).fill('/7/columns'), '/7/publish'])
  })

  it('never publishes a form that lacks a column', async () => {
    refuses = (path) => path === '/7/columns' && sent.length === 3
    const { told, left } = await finish(true)
    expect(told).toMatch(/^Saved as draft: 1 column/)
    expect(left).toBe('/admin/aggregated-templates')
    expect(sent).not.toContain('/7/publish')
  })

  it('stays where it is when nothing was created', async () => {
    refuses = () => true
    const { wizard, left } = await finish(false)
    expect(wizard.finishError).toBe('No.')
    expect(left).toBeUndefined()
  })
})
