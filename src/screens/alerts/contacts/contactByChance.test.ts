import { expect, it, vi } from 'vitest'
import { accountsOf, findAccount } from '@server/accounts'
import { BUILTIN_POE_BUNDLE } from '@/services/poe/builtinBundle'
import { pause } from '@/testing/badDays'
import { enterScreen, playForm, seeds, type PlayedForm, type Stage } from '@/testing/byChance'
import type { ListedContact } from './useContacts'

vi.stubGlobal('POE_MAIN', BUILTIN_POE_BUNDLE)

const load = async () => ({
  ...(await import('./contactForm')),
  ...(await import('./useContactEditor')),
  ...(await import('./useContacts')),
})
type ContactStage = Stage<Awaited<ReturnType<typeof load>>>

async function begin({ page, loseAnswer, server, chance, pick }: ContactStage): Promise<PlayedForm> {
  const colleague = accountsOf(server.database).newId()
  server.database.write(
    accountsOf(server.database).change({
      ...findAccount(server.database, 'national_admin')!,
      id: colleague,
      username: 'colleague',
    }),
  )
  const held = () => server.database.table<ListedContact>('poe_contacts')
  const [poe] = BUILTIN_POE_BUNDLE.poes
  let position = 'Clerk'
  let isUnheard = false
  const send = (path: string, method: string, body: object) =>
    server.answer(
      new Request(`http://server/api/poe-contacts${path}`, {
        method,
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ user_id: colleague, ...body }),
      }),
    )

  const enter = () =>
    enterScreen(() => {
      const contacts = page.useContacts()
      return { contacts, editor: page.useContactEditor(contacts, { district: '', poe: '' } as never) }
    })
  let screen = enter()
  const form = () => screen.editor.form.value
  const now = () => [...held().all()].find(({ full_name }) => full_name === 'Grace Moyo')

  async function open(): Promise<void> {
    await screen.contacts.loadContacts()
    const [listed] = screen.contacts.contacts.value.filter(({ full_name }) => full_name === 'Grace Moyo')
    if (listed) screen.editor.openEditContact(listed)
    else screen.editor.openNewContact()
    await pause(0)
  }
  await open()
  Object.assign(form(), {
    country_code: poe!.country,
    district_code: poe!.district,
    poe_code: poe!.poe_code,
    full_name: 'Grace Moyo',
    phone: '+999 1',
    position,
  })
  // It arrives, and is told of only when it is saved again.
  loseAnswer()
  await screen.editor.save()
  await screen.editor.save()
  await open()
  /** A saved contact has closed its form. */
  async function save(): Promise<void> {
    await screen.editor.save()
    isUnheard = false
    if (!screen.editor.isOpen.value) await open()
  }
  async function comeBack(): Promise<void> {
    screen.leave()
    screen = enter()
    await open()
  }
  return {
    shown() {
      const { phone, email, notes, subscriptions } = form()
      return {
        phone: phone || null,
        email: email || null,
        notes: notes || null,
        receives_low: Number(subscriptions.receives_low),
      }
    },
    entries: {
      'a phone': () => void (form().phone = pick(['+999 1', '+999 2'])),
      'an email': () => void (form().email = pick(['', 'grace@example.org'])),
      notes: () => void (form().notes = pick(['', 'Calls back', 'On leave'])),
      'a mark': () => void (form().subscriptions.receives_low = chance() < 0.5),
    },
    others: {
      saves: save,
      async 'saves without an answer'() {
        loseAnswer()
        await save()
        isUnheard = true
      },
      // Whoever reads that a save has failed stays until it is done.
      'leaves and comes back': () => isUnheard || comeBack(),
      async 'leaves while saving'() {
        if (isUnheard) return
        void screen.editor.save()
        await pause(chance() * 2000)
        await comeBack()
      },
      async 'a colleague changes the position'() {
        const contact = now()
        if (!contact) return
        position = `Clerk ${chance()}`
        await send(`/${contact.id}`, 'PATCH', { position })
      },
    },
    save,
    arrived() {
      const all = [...held().all()].filter(({ full_name }) => full_name === 'Grace Moyo')
      expect(all).toHaveLength(1)
      expect(all[0]!.position).toBe(position)
      return all[0]
    },
  }
}

it.each(seeds(4))(
  'keeps what was entered of a contact, and what a colleague changed (seed %i)',
  (seed) => playForm(seed, { officer: 'national_admin', load, begin }),
  60_000,
)
