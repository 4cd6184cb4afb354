import { ref, shallowRef } from 'vue'
import { readSignedInUser } from '@/access/session'
import { listedIn, requestJson } from '@/core/http'
import { isFlagSet } from '@/core/text'
import type { PoeContact } from '@/db/poeContactRecord'
import { userApiFailure, userApiRequest } from '@/services/userApi'
import { contactBody, firstFault, type ContactForm, type SystemUser } from './contactForm'

export type ListedContact = PoeContact & {
  id: number
  /** The server lets the signed-in user change it. */
  can_edit_by_me?: unknown
}

interface ContactFigures {
  total: number
  editable_here: number
  by_level: Readonly<Record<string, number>>
  /** As the points of entry write it. */
  country_label: string
  /** In small letters. */
  managed_districts: ReadonlySet<string>
}

/** What became of an operation, in words for the officer. */
export interface Outcome {
  done: boolean
  message: string
  /** The form's field that has to be seen to. */
  field?: keyof ContactForm
}

const NOT_LOADED = 'Failed to load contacts'

/** Tells a person among the contacts; new ones carry no name of their own. */
const IDENTITY = ['poe_code', 'level', 'full_name', 'phone', 'email'] as const

const record = (value: unknown): Record<string, unknown> =>
  value !== null && typeof value === 'object' ? (value as Record<string, unknown>) : {}

function figuresOf(contacts: readonly ListedContact[], meta: Record<string, unknown>): ContactFigures {
  const { country_label, managed_districts } = record(meta.your_scope)
  const districts = Array.isArray(managed_districts) ? managed_districts : []
  return {
    total: Number(meta.total) || contacts.length,
    editable_here: Number(
      meta.editable_here ?? contacts.filter((contact) => isFlagSet(contact.can_edit_by_me)).length,
    ),
    by_level: record(meta.by_level) as Record<string, number>,
    country_label: typeof country_label === 'string' ? country_label : '',
    managed_districts: new Set(districts.map((name) => String(name).toLowerCase())),
  }
}

/** The contacts as the server holds them. Nothing stays on the device, and nothing waits to be sent. */
export function useContacts() {
  const contacts = shallowRef<readonly ListedContact[]>([])
  const figures = shallowRef(figuresOf([], {}))
  /** From the start: the screen loads as soon as it is entered. */
  const isLoading = ref(true)
  /** Why the last load brought nothing; what was shown before stays. */
  const loadFailure = ref('')
  let latestLoad = 0

  /** Null when the list is there, or another load has taken over. */
  async function loadContacts(): Promise<Outcome | null> {
    const load = ++latestLoad
    isLoading.value = true
    const answer = await userApiRequest('/poe-contacts')
    if (load !== latestLoad) return null
    isLoading.value = false
    const listed = listedIn<ListedContact>(answer)
    loadFailure.value = listed ? '' : (userApiFailure(answer, NOT_LOADED) ?? NOT_LOADED)
    if (!listed) return { done: false, message: loadFailure.value }
    contacts.value = listed.items
    figures.value = figuresOf(contacts.value, answer?.body?.meta ?? {})
    return null
  }

  /** What the server has done all the same, or somebody else before, shows in its list. */
  function failed(message: string): Outcome {
    void loadContacts()
    return { done: false, message }
  }

  /** A new contact that was sent without an answer, and who was listed before. */
  let unanswered: { form: ContactForm; body: ReturnType<typeof contactBody>; listed: Set<number> } | null =
    null

  /** Has the server stored it after all, the form goes on as a change of it. False when nobody can tell. */
  async function findUnanswered(form: ContactForm): Promise<boolean> {
    if (unanswered?.form !== form) return true
    const { body, listed } = unanswered
    if (await loadContacts()) return false
    const isIt = (contact: ListedContact) =>
      !listed.has(contact.id) && IDENTITY.every((name) => (contact[name] || '') === (body[name] || ''))
    form.id = contacts.value.find(isIt)?.id ?? null
    unanswered = null
    return true
  }

  async function saveContact(form: ContactForm): Promise<Outcome> {
    const user = readSignedInUser()
    const fault = firstFault(form, user)
    if (fault) return { done: false, ...fault }
    if (!(await findUnanswered(form))) return { done: false, message: 'Save failed' }
    const body = contactBody(form, user.id)
    const listed = new Set(contacts.value.map(({ id }) => id))
    const answer = await userApiRequest(form.id ? `/poe-contacts/${form.id}` : '/poe-contacts', {
      method: form.id ? 'PATCH' : 'POST',
      body,
    })
    const failure = userApiFailure(answer, 'Save failed')
    if (failure && !form.id && !answer?.body) unanswered = { form, body, listed }
    if (failure) return failed(failure)
    await loadContacts()
    return { done: true, message: 'Saved' }
  }

  async function setContactActive({ id }: ListedContact, active: boolean): Promise<Outcome> {
    const answer = await userApiRequest(`/poe-contacts/${id}`, {
      method: 'PATCH',
      body: { is_active: active },
    })
    const failure = userApiFailure(answer, 'Toggle failed')
    if (failure) return failed(failure)
    contacts.value = contacts.value.map((each) =>
      each.id === id ? { ...each, is_active: active ? 1 : 0 } : each,
    )
    return { done: true, message: active ? 'Activated' : 'Deactivated' }
  }

  async function deleteContact({ id }: ListedContact): Promise<Outcome> {
    const answer = await userApiRequest(`/poe-contacts/${id}`, { method: 'DELETE', body: {} })
    const failure = userApiFailure(answer, 'Delete failed')
    if (failure) return failed(failure)
    contacts.value = contacts.value.filter((each) => each.id !== id)
    figures.value = { ...figures.value, total: Math.max(0, figures.value.total - 1) }
    return { done: true, message: 'Contact removed from alert routing.' }
  }

  return {
    contacts,
    figures,
    isLoading,
    loadFailure,
    loadContacts,
    saveContact,
    setContactActive,
    deleteContact,
  }
}

/** The accounts at a place, offered as contacts. Without an answer there are none, and nobody is told. */
export function useSystemUsers() {
  const candidates = shallowRef<readonly SystemUser[]>([])
  const isLoading = ref(false)
  let latest = 0

  function forget(): void {
    latest += 1
    candidates.value = []
    isLoading.value = false
  }

  async function loadSystemUsers(district: string, poe: string): Promise<void> {
    forget()
    if (!district && !poe) return
    const load = latest
    isLoading.value = true
    const answer = await requestJson('/poe-contacts/system-users', {
      query: { user_id: readSignedInUser().id, district_code: district, poe_code: poe },
    })
    if (load !== latest) return
    isLoading.value = false
    candidates.value = listedIn<SystemUser>(answer, 'users')?.items ?? []
  }

  return { candidates, isLoading, loadSystemUsers, forget }
}
