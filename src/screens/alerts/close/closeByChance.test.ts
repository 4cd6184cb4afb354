import { nextTick, ref } from 'vue'
import { expect, it, vi } from 'vitest'
import { prepareDemoCase } from '@server/demoCase'
import { alertsOf } from '@server/domain/alerts'
import { pause } from '@/testing/badDays'
import { enterScreen, playForm, seeds, type PlayedForm, type Stage } from '@/testing/byChance'

vi.mock('@/services/callNotifier', () => ({ callNotifier: async () => {} }))
vi.mock('@/ui/toast', () => ({ tavrinError: () => {}, tavrinInfo: () => {}, tavrinToast: async () => {} }))

const load = async () => ({
  ...(await import('@/frames/alerts/openAlert')),
  ...(await import('@/sync/alerts/alertOutbox')),
  ...(await import('./useCloseWizard')),
})
type CloseStage = Stage<Awaited<ReturnType<typeof load>>>

async function begin({ page, network, loseAnswer, server, chance, pick }: CloseStage): Promise<PlayedForm> {
  const alerts = alertsOf(server.database)
  prepareDemoCase(server.database)
  const { id } = [...alerts.all()][0]!
  const held = () => alerts.get(id)!

  async function enter() {
    const screen = enterScreen(() => {
      const alert = page.openAlert(id)
      const isOpen = ref(false)
      const wizard = page.useCloseWizard({
        isOpen: () => isOpen.value,
        caseFile: () => alert.caseFile,
        lifecycle: () => alert,
        leave: () => void (isOpen.value = false),
      })
      return { alert, isOpen, wizard }
    })
    await screen.alert.loadCaseFile()
    screen.isOpen.value = true
    await nextTick()
    return screen
  }
  let screen = await enter()
  screen.wizard.pickIntent('RESOLVED_RECOVERED')
  await nextTick()

  const outcome = () => screen.wizard.outcome.value
  const typed = () => ({
    close_reason_text: screen.wizard.request.value.close_note || null,
    case_outcome: { notes: outcome().notes || null, lab_test_method: outcome().lab_test_method || null },
  })
  /** With its last press the wizard is gone. */
  let confirmed: ReturnType<typeof typed> | null = null
  return {
    shown: () => confirmed ?? typed(),
    entries: {
      notes: () => void (outcome().notes = pick(['', 'Seen twice', 'Discharged on Monday'])),
      'a method': () => void (outcome().lab_test_method = pick(['', 'PCR', 'RDT'])),
      'a last word': () => void (screen.wizard.request.value.close_note = pick(['', 'All well'])),
    },
    others: {
      async 'leaves and comes back'() {
        screen.leave()
        screen = await enter()
      },
      'goes back and forth'() {
        screen.wizard.back()
        screen.wizard.goTo('confirm')
      },
      'looks again': () => screen.alert.loadCaseFile({ silent: true }),
      'has another network': () => void (network.onLine = chance() < 0.6),
      'a colleague records how the traveller is'() {
        const case_outcome = { ...held().case_outcome, clinical_outcome: pick(['CONVALESCING', 'RECOVERED']) }
        server.database.write(alerts.change({ ...held(), case_outcome }))
      },
    },
    async save() {
      // What a colleague has recorded unseen stands, and the closing is refused: he looks first.
      network.onLine = true
      await screen.alert.loadCaseFile({ silent: true })
      network.onLine = chance() < 0.6
      const { wizard } = screen
      wizard.isOverridden.value = true
      wizard.overrideReason.value = 'Everything that was open has been done on paper.'
      wizard.goTo('confirm')
      confirmed = typed()
      if (chance() < 0.5) loseAnswer()
      wizard.confirm()
      network.onLine = true
      for (let round = 0; round < 4; round += 1) {
        await pause(100_000)
        await page.flushAlertOutbox()
      }
    },
    arrived() {
      expect(held().status).toBe('CLOSED')
      return { ...held(), close_reason_text: held().close_reason_text || null }
    },
  }
}

it.each(seeds(4))(
  'closes an alert with what was entered, whatever comes in between (seed %i)',
  (seed) => playForm(seed, { officer: 'national_admin', load, begin }),
  60_000,
)
