import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { startServer, type RunningServer } from '@server/app'
import { enterScreen } from '@/testing/byChance'
import { emptyContactForm, formOf } from './contactForm'
import { useContactEditor } from './useContactEditor'
import { useContacts, useSystemUsers } from './useContacts'

const dataDir = mkdtempSync(join(tmpdir(), 'contacts-'))
let server: RunningServer
let signedIn: object

const SUPERVISOR = { id: 3, role_key: 'DISTRICT_SUPERVISOR', district_code: 'Orvane City' }
const POE_ADMIN = { id: 4, role_key: 'POE_ADMIN', poe_code: 'QL-ORVANECI-001' }

beforeAll(async () => {
  server = await startServer({ dataDir, testControls: true })
  vi.stubGlobal('SERVER_URL', `${server.address}/api`)
  vi.stubGlobal('sessionStorage', { getItem: () => JSON.stringify(signedIn) })
})
afterAll(async () => {
  await server.close()
  rmSync(dataDir, { recursive: true })
})

it('keeps the contacts of a point of entry with whoever answers for it', async () => {
  signedIn = SUPERVISOR
  const store = useContacts()
  const first = {
    ...emptyContactForm(),
    country_code: 'QL',
    district_code: 'Orvane City',
    poe_code: 'QL-ORVANECI-001',
    full_name: 'Grace Moyo',
    email: 'district_supervisor@example.org',
  }
  expect(await store.saveContact(first)).toEqual({ done: true, message: 'Saved' })
  const [contact] = store.contacts.value
  expect(contact).toMatchObject({ full_name: 'Grace Moyo', can_edit_by_me: true, is_active: 1 })

  expect(await store.setContactActive(contact!, false)).toEqual({ done: true, message: 'Deactivated' })
  expect(store.contacts.value[0]!.is_active).toBe(0)
  const [off] = store.contacts.value
  expect(await store.saveContact({ ...formOf(off!), phone: '123' }, off)).toMatchObject({ done: true })
  expect(store.contacts.value).toMatchObject([{ phone: '123', is_active: 1 }])

  const accounts = useSystemUsers()
  await accounts.loadSystemUsers('Orvane City', 'QL-ORVANECI-001')
  expect(accounts.candidates.value.filter((each) => each.already_added)).toMatchObject([
    { role_key: 'DISTRICT_SUPERVISOR' },
  ])

  // The next officer with this phone sees the contact, but it is not hers to remove.
  signedIn = POE_ADMIN
  await store.loadContacts()
  expect(store.contacts.value).toMatchObject([{ can_edit_by_me: false }])
  expect(await store.deleteContact(contact!)).toEqual({
    done: false,
    message: 'This contact is outside your admin scope.',
  })
  expect(store.contacts.value).toHaveLength(1)

  signedIn = SUPERVISOR
  expect(await store.deleteContact(contact!)).toMatchObject({ done: true })
  expect(store.figures.value.total).toBe(0)
  await store.loadContacts()
  expect(store.contacts.value).toEqual([])
})

it('shows the newest list, however late an older answer comes', async () => {
  signedIn = SUPERVISOR
  const store = useContacts()
  server.controls!.disturb({
    path: '/poe-contacts',
    delayMs: 80,
    status: 200,
    body: { success: true, data: [{ id: 9 }] },
  })
  const older = store.loadContacts()
  await new Promise((resolve) => setTimeout(resolve, 20))
  await store.loadContacts()
  await older
  expect(store.contacts.value).toEqual([])
  expect(store.isLoading.value).toBe(false)
})

it('shows what the server did although its answer was lost, and adds nobody twice', async () => {
  signedIn = SUPERVISOR
  const store = useContacts()
  await store.loadContacts()
  const loseAnswer = (method: string) =>
    server.controls!.disturb({ path: '/poe-contacts', method, drop: 'after' })
  const form = {
    ...emptyContactForm(),
    country_code: 'QL',
    district_code: 'Orvane City',
    poe_code: 'QL-ORVANECI-001',
    full_name: 'Rosa Lind',
    phone: '123',
  }
  loseAnswer('POST')
  expect(await store.saveContact(form)).toEqual({ done: false, message: 'Save failed' })
  loseAnswer('PATCH')
  form.phone = '456'
  expect((await store.saveContact(form)).done).toBe(false)
  form.phone = '789'
  expect((await store.saveContact(form)).done).toBe(true)
  expect(store.contacts.value).toMatchObject([{ full_name: 'Rosa Lind', phone: '789' }])

  loseAnswer('PATCH')
  await store.setContactActive(store.contacts.value[0]!, false)
  await vi.waitFor(() => expect(store.contacts.value).toMatchObject([{ is_active: 0 }]))
  loseAnswer('DELETE')
  await store.deleteContact(store.contacts.value[0]!)
  await vi.waitFor(() => expect(store.contacts.value).toEqual([]))
})

it('changes what its author touched, of the contact he saw, and tells him what he replaced', async () => {
  signedIn = SUPERVISOR
  const store = useContacts()
  const colleague = useContacts()
  const place = { country_code: 'QL', district_code: 'Orvane City', poe_code: 'QL-ORVANECI-001' }
  const grace = { ...emptyContactForm(), ...place, full_name: 'Grace Moyo', phone: '1' }
  await store.saveContact(grace)
  const [seen] = store.contacts.value
  const form = { ...formOf(seen!), notes: 'nights only', position: 'Head' }

  await colleague.loadContacts()
  const theirs = { full_name: 'Grace Lind', phone: '2', position: 'Deputy' }
  await colleague.saveContact({ ...formOf(seen!), ...theirs }, seen)
  await colleague.setContactActive(seen!, false)
  const loseAnswer = { path: '/poe-contacts', method: 'PATCH', drop: 'after' } as const
  server.controls!.disturb(loseAnswer)
  expect(await store.saveContact(form, seen)).toMatchObject({ done: false })
  form.notes = 'days only'
  // What he had sent himself, unheard, is not told as a colleague's.
  expect(await store.saveContact(form, seen)).toEqual({ done: true, message: 'Saved', replaced: null })
  expect(store.contacts.value).toMatchObject([
    { full_name: 'Grace Lind', phone: '2', notes: 'days only', position: 'Head', is_active: 0 },
  ])
  form.position = 'Nurse'
  expect(await store.saveContact(form, seen)).toMatchObject({ replaced: { position: 'Head' } })

  // The number was given to somebody else since.
  const stranger = { ...seen!, created_at: '2020-01-01 00:00:00' }
  for (const change of [store.deleteContact(stranger), store.saveContact(form, stranger)])
    expect((await change).message).toMatch(/removed or replaced/)
  expect(store.contacts.value).toMatchObject([{ full_name: 'Grace Lind' }])
  await store.deleteContact(seen!)
})

it('lists what an officer has saved also where he comes back before it has arrived', async () => {
  signedIn = SUPERVISOR
  const left = useContacts()
  const place = { country_code: 'QL', district_code: 'Orvane City', poe_code: 'QL-ORVANECI-001' }
  await left.saveContact({ ...emptyContactForm(), ...place, full_name: 'Grace Moyo', phone: '1' })
  const [seen] = left.contacts.value
  server.controls!.disturb({ path: '/poe-contacts', method: 'PATCH', delayMs: 80 })
  void left.saveContact({ ...formOf(seen!), phone: '2' }, seen)

  const store = useContacts()
  await store.loadContacts()
  // From an older list, taking the number back would be no change.
  expect(store.contacts.value).toMatchObject([{ phone: '2' }])
  await store.deleteContact(seen!)
})

it('goes on with the form of a contact that is closed and opened again while it is being saved', async () => {
  signedIn = SUPERVISOR
  const store = useContacts()
  const place = { country_code: 'QL', district_code: 'Orvane City', poe_code: 'QL-ORVANECI-001' }
  await store.saveContact({ ...emptyContactForm(), ...place, full_name: 'Grace Moyo', phone: '1' })
  const { editor } = enterScreen(() => ({
    editor: useContactEditor(store, { district: '', poe: '' } as never),
  }))
  const [seen] = store.contacts.value
  editor.openEditContact(seen!)
  editor.form.value.phone = '2'
  const saving = editor.save()
  editor.discard()
  editor.openNewContact()
  editor.openEditContact(seen!)
  expect(editor.form.value.phone).toBe('2')
  await saving
  expect([editor.isOpen.value, store.contacts.value[0]?.phone]).toEqual([false, '2'])

  editor.openEditContact(store.contacts.value[0]!)
  editor.form.value.phone = '3'
  server.controls!.disturb({ path: '/poe-contacts', method: 'PATCH', status: 503 })
  const refused = editor.save()
  editor.discard()
  await refused
  expect([editor.isOpen.value, editor.form.value.phone]).toEqual([true, '3'])
  await store.deleteContact(seen!)
})
