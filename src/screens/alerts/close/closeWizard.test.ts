import { beforeEach, expect, it, vi } from 'vitest'
import { nextTick, ref, shallowRef } from 'vue'
import type { AlertLifecycle } from '@/frames/alerts/alertLifecycle'
import type { CaseFile } from '@/records/caseFile'
import { proposeClose, proposeOutcome, type CloseIntent } from './inference'
import { useCloseWizard } from './useCloseWizard'

const toast = vi.hoisted(() => vi.fn())
vi.mock('@/ui/toast', () => ({ tavrinError: toast, tavrinInfo: () => {} }))

const CASE: CaseFile = {
  alert: { id: 7, status: 'ACKNOWLEDGED', risk_level: 'HIGH' },
  suspected_diseases: [
    { disease_code: 'cholera', confidence: 60 },
    { disease_code: 'ebola', confidence: 80 },
    { disease_code: 'marburg', confidence: 80 },
  ],
  samples: [{ result: 'negative' }, { sample_status: 'Positive' }],
}
const TIER_1: CaseFile = { alert: { ...CASE.alert!, ihr_tier: 'TIER_1_ALWAYS_NOTIFIABLE' } }

const RECORDED = {
  case_classification: 'CONFIRMED',
  case_classification_reason: 'Two positive samples',
  lab_status: 'POSITIVE',
  lab_test_method: 'PCR',
  clinical_outcome: 'CONVALESCING',
  ihr_notified: true,
  ihr_reference: 'IHR-7',
  notes: 'Seen twice',
}

/** Closed by the wizard with these changes to what it proposed, and reopened since. */
const reopened = (intent: CloseIntent, entered: object, before = CASE): CaseFile => ({
  ...before,
  alert: { ...before.alert!, close_category: proposeClose(intent).close_category },
  case_outcome: { ...proposeOutcome(intent, before), ...entered },
})

it.each<[CloseIntent, CaseFile | null, object]>([
  [
    'RESOLVED_RECOVERED',
    CASE,
    { case_classification: 'CONFIRMED', lab_disease_code: 'ebola', ph_action: 'ENHANCED_SURVEILLANCE' },
  ],
  ['DECEASED', { ...CASE, samples: [{}] }, { case_classification: 'PROBABLE', lab_status: 'PENDING' }],
  ['TRANSFERRED', { ...CASE, samples: [] }, { case_classification: 'SUSPECTED', lab_status: 'NOT_TESTED' }],
  ['DUPLICATE', CASE, { case_classification: 'UNKNOWN', clinical_outcome: '' }],
  ['FALSE_POSITIVE', TIER_1, { ph_action: 'STANDARD_SURVEILLANCE', ihr_notified: true }],
  [
    'RESOLVED_RECOVERED',
    { ...CASE, samples: [], case_outcome: RECORDED },
    { ...RECORDED, clinical_outcome: 'RECOVERED', ph_action: 'ENHANCED_SURVEILLANCE' },
  ],
  [
    'FALSE_POSITIVE',
    { ...CASE, case_outcome: RECORDED },
    {
      case_classification: 'DISCARDED',
      case_classification_reason: 'Officer review concluded the alert was not a true case.',
      notes: 'Seen twice',
    },
  ],
  [
    'DECEASED',
    reopened('RESOLVED_RECOVERED', { lab_test_method: 'PCR' }),
    {
      lab_test_method: 'PCR',
      clinical_outcome: 'DECEASED',
      ph_action: 'OUTBREAK_INVESTIGATION',
      case_classification_reason: 'Traveller died during the response window.',
    },
  ],
  [
    'DECEASED',
    // The laboratory's result was entered by hand before the first closing.
    reopened('RESOLVED_RECOVERED', {}, { ...CASE, samples: [], case_outcome: { lab_status: 'POSITIVE' } }),
    {
      lab_status: 'POSITIVE',
      case_classification: 'CONFIRMED',
      case_classification_reason: 'Traveller died during the response window.',
    },
  ],
  [
    'DECEASED',
    reopened('FALSE_POSITIVE', { ph_action: 'OUTBREAK_RESPONSE' }),
    { case_classification: 'CONFIRMED', ph_action: 'OUTBREAK_RESPONSE' },
  ],
  ['LOST_TO_FOLLOWUP', null, { lab_status: 'NOT_TESTED', ph_action: 'STANDARD_SURVEILLANCE' }],
])('%s is recorded as the case file speaks for it', (intent, caseFile, outcome) => {
  expect(proposeOutcome(intent, caseFile)).toMatchObject(outcome)
})

const BLOCKERS = [{ id: 1 }, { id: 2 }]
const settled = () => new Promise((resolve) => setTimeout(resolve))

/** The wizard over an alert with these blockers, and what it has sent. */
function openWizard(blockers: object[] = [], closing: object = { ok: true }) {
  const sent: [string, ...unknown[]][] = []
  const caseFile = shallowRef({ ...CASE, blockers } as CaseFile)
  const alert = {
    get blockers() {
      return caseFile.value.blockers
    },
    lastError: { message: '2 follow-ups are open.' },
    async close(request: object, outcome: object | null) {
      if (outcome) sent.push(['outcome', outcome])
      sent.push(['close', request])
      return closing
    },
    async resolveBlocker(id: number, { resolution }: { resolution: string }) {
      sent.push(['resolve', id])
      const status = (each: { id: number }) => (each.id === id ? { ...each, status: resolution } : each)
      caseFile.value = { ...caseFile.value, blockers: (blockers as { id: number }[]).map(status) } as CaseFile
    },
  } as unknown as AlertLifecycle
  const isOpen = ref(true)
  const wizard = useCloseWizard({
    isOpen: () => isOpen.value,
    caseFile: () => caseFile.value,
    lifecycle: () => alert,
    leave: () => void (isOpen.value = false),
  })
  return { wizard, sent, isOpen, caseFile }
}

beforeEach(() => void toast.mockClear())

it('closes once nothing holds the alert open', async () => {
  const { wizard, sent, isOpen, caseFile } = openWizard(BLOCKERS)
  wizard.pickIntent('FALSE_POSITIVE')
  expect(wizard.step.value).toBe('confirm')
  wizard.confirm()
  expect([wizard.step.value, isOpen.value, sent]).toEqual(['blockers', true, []])

  caseFile.value = { ...CASE, blockers: [] }
  wizard.goTo('confirm')
  wizard.confirm()
  wizard.confirm()
  await settled()
  expect(isOpen.value).toBe(false)
  expect(sent).toEqual([
    ['outcome', expect.objectContaining({ case_classification: 'DISCARDED', source: 'WIZARD' })],
    ['close', { close_category: 'FALSE_POSITIVE', close_note: '' }],
  ])
})

it('tells in a notice of its own when the server keeps the alert open', async () => {
  const { wizard } = openWizard([], { ok: false, blocked: true })
  wizard.pickIntent('DECEASED')
  wizard.confirm()
  await settled()
  expect(toast).toHaveBeenCalledExactlyOnceWith('2 follow-ups are open.')
})

it('overrides blockers only with a reason, and records of a custom close what was filled in', async () => {
  const { wizard, sent, isOpen } = openWizard(BLOCKERS)
  const closing = {
    close_category: 'OTHER',
    close_note: '',
    override_blocking_followups: 1,
    override_reason: 'The laboratory has burnt down.',
  }
  async function confirmCustom(fillIn = () => {}) {
    isOpen.value = true
    await nextTick()
    wizard.pickIntent('CUSTOM')
    wizard.isOverridden.value = true
    wizard.overrideReason.value = ` ${'x'.repeat(29)} `
    expect(wizard.mayConfirm.value).toBe(false)
    wizard.overrideReason.value = closing.override_reason
    fillIn()
    wizard.goTo('confirm')
    wizard.confirm()
    await settled()
  }
  await confirmCustom()
  expect(sent).toEqual([['close', closing]])
  await confirmCustom(() => (wizard.outcome.value.notes = 'Moved to the coast'))
  expect(sent.slice(1)).toEqual([
    ['outcome', expect.objectContaining({ notes: 'Moved to the coast' })],
    ['close', closing],
  ])
})

it('shows what it would change of a recorded outcome, and gives way once a colleague has closed', async () => {
  const { wizard, sent, isOpen, caseFile } = openWizard()
  caseFile.value = { ...caseFile.value, case_outcome: { ...RECORDED, ph_action: 'IHR_NOTIFIED' } }
  wizard.pickIntent('DECEASED')
  expect(wizard.changes.value).toEqual(expect.arrayContaining(['clinical_outcome']))
  expect(wizard.changes.value).not.toContain('ph_action')
  caseFile.value = { ...caseFile.value, alert: { ...CASE.alert!, status: 'CLOSED' } }
  await nextTick()
  expect([isOpen.value, sent]).toEqual([false, []])
})

it("takes over a colleague's result that arrives late, under what was typed here", async () => {
  const { wizard, caseFile } = openWizard()
  wizard.pickIntent('RESOLVED_RECOVERED')
  wizard.outcome.value.notes = 'Discharged on Monday'
  caseFile.value = { ...CASE, case_outcome: { ...RECORDED, lab_disease_code: 'marburg' } }
  await nextTick()
  expect(wizard.outcome.value).toMatchObject({
    lab_disease_code: 'marburg',
    lab_test_method: 'PCR',
    clinical_outcome: 'RECOVERED',
    notes: 'Discharged on Monday',
  })
})

it('needs the other alert for a duplicate', async () => {
  const { wizard, sent } = openWizard()
  wizard.pickIntent('DUPLICATE')
  expect(wizard.mayConfirm.value).toBe(false)
  wizard.request.value.merged_into_alert_id = '41'
  wizard.confirm()
  await settled()
  expect(sent[1]).toEqual(['close', expect.objectContaining({ merged_into_alert_id: 41 })])
})

it('sends a blocker once, and starts afresh when opened again', async () => {
  const { wizard, sent, isOpen } = openWizard(BLOCKERS)
  wizard.pickIntent('DECEASED')
  wizard.resolveBlocker(1, 'COMPLETED')
  wizard.resolveBlocker(1, 'NOT_APPLICABLE')
  expect(sent).toEqual([['resolve', 1]])

  isOpen.value = false
  await nextTick()
  isOpen.value = true
  await nextTick()
  expect([wizard.step.value, wizard.intent.value]).toEqual(['intent', null])
})
