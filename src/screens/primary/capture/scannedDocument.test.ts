// @vitest-environment happy-dom
import { describe, expect, it } from 'vitest'
import { createDocumentPanel } from '@/frames/travelDocument/documentPanel'
import { createCaptureForm } from './captureForm'
import { ageFromBirthDate, applyScannedDocument, removeScannedDocument } from './scannedDocument'

const PASSPORT = 'P<FRAERIKSSON<<ANNA<MARIA<<<<<<<<<<<<<<<<<<<\nL898902C36FRA7408122F1204159ZE184226B<<<<<10'

function start() {
  const form = createCaptureForm()
  const documents = createDocumentPanel((found) => applyScannedDocument(form, found))
  const paste = (text: string) => {
    documents.panel.pasted = text
    documents.parsePastedDocument()
    documents.applyResult()
  }
  return { form, paste, ...documents }
}

describe('a pasted document', () => {
  it('fills name, sex and document, but never replaces a chosen sex', () => {
    const { form, paste } = start()
    form.choose('gender', 'MALE')
    paste(PASSPORT)
    expect(form.values).toMatchObject({
      name: 'Anna Maria Eriksson',
      gender: 'MALE',
      document: {
        traveler_nationality_country_code: 'FR',
        travel_document_type: 'PASSPORT',
        travel_document_number: 'L898902C3',
        traveler_dob: '1974-08-12',
        traveler_age_years: ageFromBirthDate('1974-08-12'),
      },
    })
  })

  it("leaves nothing of another traveller's document behind", () => {
    const { form, paste } = start()
    paste(PASSPORT)
    paste('{"name": "Jane Doe", "passport_no": "X1234567", "dob": "spring 1980"}')
    expect(form.values.name).toBe('Jane Doe')
    expect(form.values.document).toEqual({
      travel_document_type: 'PASSPORT',
      travel_document_number: 'X1234567',
    })
  })

  it('takes all of it back when another traveller steps up', () => {
    const { form, paste } = start()
    paste(PASSPORT)
    expect(form.values.gender).toBe('FEMALE')
    paste(PASSPORT.replace('ANNA<MARIA<', 'PETER<<<<<<').replace('2F1', '2M1'))
    expect(form.values).toMatchObject({ name: 'Peter Eriksson', gender: 'MALE' })
    paste('Tom Doe')
    expect(form.values).toMatchObject({ name: 'Tom Doe', gender: null })
    expect(form.values.document).toEqual({ travel_document_type: 'PASSPORT' })
    removeScannedDocument(form)
    expect(form.values).toMatchObject({ name: '', document: {}, scanned: null })
  })

  it('says what of it is uncertain', () => {
    const { form, paste } = start()
    paste(PASSPORT.replace('740812', '740813'))
    expect(form.values.scanned?.doubts).toEqual([
      'DOB: The check digit does not fit: compare with the document',
    ])
  })

  it.each([
    ['  ', 'Paste an MRZ line, QR payload, or a full name first.'],
    ['0123456789', 'Could not find a name in that text.'],
  ])('"%s" is explained', (text, message) => {
    const { panel, paste } = start()
    paste(text)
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
