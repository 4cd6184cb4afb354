// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { createDocumentPanel } from '@/frames/travelDocument/documentPanel'
import { scanPassport } from '@/services/passportScan/scanPassport'
import { parseTravelDocument } from '@/services/travelDocument/parseTravelDocument'
import { confirmDialog } from '@/ui/dialogs'
import { createCaptureForm } from './captureForm'
import {
  ageFromBirthDate,
  applyScannedDocument,
  enteredTraveller,
  removeScannedDocument,
} from './scannedDocument'

vi.mock('@/ui/dialogs')
vi.mock('@/services/passportScan/scanPassport')
beforeEach(() => void vi.mocked(confirmDialog).mockReset().mockResolvedValue(true))

const PASSPORT = 'P<FRAERIKSSON<<ANNA<MARIA<<<<<<<<<<<<<<<<<<<\nL898902C36FRA7408122F1204159ZE184226B<<<<<10'

function start() {
  const form = createCaptureForm()
  const documents = createDocumentPanel({
    entered: () => enteredTraveller(form),
    apply: (found, isReplacing) => applyScannedDocument(form, found, isReplacing),
  })
  const paste = async (text: string) => {
    documents.panel.pasted = text
    documents.parsePastedDocument()
    await documents.applyResult()
  }
  return { form, paste, ...documents }
}

it('what is read only when the panel is open for the next traveller is not shown as theirs', async () => {
  const { panel, openDocumentPanel, closeDocumentPanel, runPanelScan } = start()
  vi.mocked(scanPassport).mockImplementation(async () => {
    closeDocumentPanel()
    openDocumentPanel()
    return { ok: true, doc: parseTravelDocument(PASSPORT)!, mrz: PASSPORT }
  })
  openDocumentPanel()
  await runPanelScan('camera')
  expect(panel).toMatchObject({ mode: 'menu', result: null, busy: false })
})

describe('a pasted document', () => {
  it('fills name, sex and document', async () => {
    const { form, paste } = start()
    await paste(PASSPORT)
    expect(confirmDialog).not.toHaveBeenCalled()
    expect(form.values).toMatchObject({
      name: 'Anna Maria Eriksson',
      gender: 'FEMALE',
      document: {
        traveler_nationality_country_code: 'FR',
        travel_document_type: 'PASSPORT',
        travel_document_number: 'L898902C3',
        traveler_dob: '1974-08-12',
        traveler_age_years: ageFromBirthDate('1974-08-12'),
      },
    })
  })

  it('of somebody else changes nothing, or takes the place of what was entered as a whole', async () => {
    const { form, paste } = start()
    form.choose('gender', 'MALE')
    form.choose('name', 'Peter Eriksson')
    vi.mocked(confirmDialog).mockResolvedValue(false)
    await paste(PASSPORT)
    expect(form.values).toMatchObject({ name: 'Peter Eriksson', gender: 'MALE', document: {} })
    vi.mocked(confirmDialog).mockResolvedValue(true)
    await paste(PASSPORT)
    expect(form.values).toMatchObject({ name: 'Anna Maria Eriksson', gender: 'FEMALE' })
  })

  it("leaves nothing of another traveller's document behind", async () => {
    const { form, paste } = start()
    await paste(PASSPORT)
    await paste('{"name": "Jane Doe", "passport_no": "X1234567", "dob": "spring 1980"}')
    expect(form.values.name).toBe('Jane Doe')
    expect(form.values.document).toEqual({
      travel_document_type: 'PASSPORT',
      travel_document_number: 'X1234567',
    })
  })

  it('takes all of it back when another traveller steps up', async () => {
    const { form, paste } = start()
    await paste(PASSPORT)
    expect(form.values.gender).toBe('FEMALE')
    await paste(PASSPORT.replace('ANNA<MARIA<', 'PETER<<<<<<').replace('2F1', '2M1'))
    expect(form.values).toMatchObject({ name: 'Peter Eriksson', gender: 'MALE' })
    await paste('Tom Doe')
    expect(form.values).toMatchObject({ name: 'Tom Doe', gender: null })
    expect(form.values.document).toEqual({ travel_document_type: 'PASSPORT' })
    removeScannedDocument(form)
    expect(form.values).toMatchObject({ name: '', document: {}, scanned: null })
  })

  it('says what of it is uncertain', async () => {
    const { form, paste } = start()
    await paste(PASSPORT.replace('740812', '740813'))
    expect(form.values.scanned?.doubts).toEqual([
      'DOB: The check digit does not fit: compare with the document',
    ])
  })

  it.each([
    ['  ', 'Paste an MRZ line, QR payload, or a full name first.'],
    ['0123456789', 'Could not find a name in that text.'],
  ])('"%s" is explained', async (text, message) => {
    const { panel, paste } = start()
    await paste(text)
    expect(panel.error).toContain(message)
  })
})

it.each([
  ['2000-05-30', 26],
  ['2000-05-31', 25],
  ['2026-05-31', null],
  ['soon', null],
])('someone born %s is %s', (born, age) => {
  expect(ageFromBirthDate(born, new Date(2026, 4, 30))).toBe(age)
})
