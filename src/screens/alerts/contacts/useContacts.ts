import { ref, shallowRef } from 'vue'
import { readSignedInUser } from '@/access/session'
import { listedIn, requestJson } from '@/core/http'
import { isOnline } from '@/core/online'
import { isFlagSet } from '@/core/text'
import { merge, withArrived } from '@/db/merge'
import { plainCopy } from '@/db/operations'
import type { PoeContact } from '@/db/poeContactRecord'
import { lastSaveOf } from '@/frames/form/lastSave'
import { replacedIn, type Replaced } from '@/frames/form/replaced'
import { t } from '@/i18n/displayLanguage'
import { userApiFailure, userApiRequest } from '@/services/userApi'
import {
  contactBody,
  emptyContactForm,
  firstFault,
  formOf,
  type ContactForm,
  type SystemUser,
} from './contactForm'

export type ListedContact = PoeContact & {
  id: number
  created_at?: string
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
  replaced?: Replaced | null
}

const NOT_LOADED = 'Failed to load contacts'
const GONE = 'This contact was removed or replaced meanwhile. Look at the list again.'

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

async function readList() {
  const answer = await userApiRequest('/poe-contacts')
  const listed = listedIn<ListedContact>(answer)?.items
  const failure = listed ? '' : (userApiFailure(answer, NOT_LOADED) ?? NOT_LOADED)
  return { listed, failure, meta: answer?.body?.meta ?? {} }
}

const lastSave = lastSaveOf()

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
  async function reload(): Promise<Outcome | null> {
    const load = ++latestLoad
    isLoading.value = true
    const { listed, failure, meta } = await readList()
    if (load !== latestLoad) return null
    isLoading.value = false
    loadFailure.value = failure
    if (!listed) return { done: false, message: failure }
    contacts.value = listed
    figures.value = figuresOf(listed, meta)
    return null
  }

  /** For whoever comes to the list: he goes on from what he has saved himself. */
  async function loadContacts(): Promise<Outcome | null> {
    isLoading.value = true
    await lastSave.settled()
    return reload()
  }

  /** What the server has done all the same, or somebody else before, shows in its list. */
  function failed(message: string): Outcome {
    if (!isOnline()) return { done: false, message: `${t(message)}. ${t('You are offline.')}` }
    void reload()
    return { done: false, message }
  }

  /**
   * Carries out a change of a contact as the server lists it now. A number alone is no name: after a restore it may
   * be somebody else's.
   */
  async function withLatest(
    seen: ListedContact,
    otherwise: string,
    carryOut: (latest: ListedContact) => Promise<Outcome>,
  ): Promise<Outcome> {
    const { listed } = await readList()
    if (!listed) return failed(otherwise)
    const latest = listed.find(({ id, created_at }) => id === seen.id && created_at === seen.created_at)
    return latest ? carryOut(latest) : failed(t(GONE))
  }

  /** What was sent of a form without an answer, over which state of the contact, and who was listed before. */
  let unanswered: { form: ContactForm; sent: ContactForm; base: ContactForm; listed: Set<number> } | null =
    null

  /** Has the server stored it after all, the form goes on as a change of it. False when nobody can tell. */
  async function findUnanswered(form: ContactForm): Promise<boolean> {
    if (unanswered?.form !== form || form.id) return true
    const { listed } = unanswered
    const body = contactBody(unanswered.sent, null)
    if (await reload()) return false
    const isIt = (contact: ListedContact) =>
      !listed.has(contact.id) && IDENTITY.every((name) => (contact[name] || '') === (body[name] || ''))
    form.id = contacts.value.find(isIt)?.id ?? null
    unanswered = null
    return true
  }

  async function send(
    form: ContactForm,
    body: ReturnType<typeof contactBody>,
    base = emptyContactForm(),
  ): Promise<Outcome> {
    const sent = plainCopy(form)
    const listed = new Set(contacts.value.map(({ id }) => id))
    const answer = await userApiRequest(form.id ? `/poe-contacts/${form.id}` : '/poe-contacts', {
      method: form.id ? 'PATCH' : 'POST',
      body,
    })
    const failure = userApiFailure(answer, 'Save failed')
    if (failure && !answer?.body) unanswered = { form, sent, base, listed }
    if (failure) return failed(failure)
    unanswered = null
    await reload()
    return { done: true, message: 'Saved' }
  }

  async function save(form: ContactForm, seen?: ListedContact): Promise<Outcome> {
    const user = readSignedInUser()
    const fault = firstFault(form, user)
    if (fault) return { done: false, ...fault }
    if (!(await findUnanswered(form))) return { done: false, message: 'Save failed' }
    const known = seen ?? contacts.value.find(({ id }) => id === form.id)
    if (!form.id || !known) return send(form, contactBody(form, user.id))
    const asForm = (contact: ListedContact) => ({ ...formOf(contact), province_code: form.province_code })
    return withLatest(known, 'Save failed', async (latest) => {
      const now = asForm(latest)
      // What this form has sent itself, without hearing of it, is nobody else's.
      const own = unanswered?.form === form ? unanswered : null
      const before = own ? (withArrived(own.base, own.sent, now) as ContactForm) : asForm(known)
      const body = contactBody(merge(before, form, now), user.id)
      // Saving takes a contact that was off into use again, but not one that was switched off since.
      const isOffSince = isFlagSet(known.is_active) && !isFlagSet(latest.is_active)
      const outcome = await send(form, isOffSince ? { ...body, is_active: false } : body, before)
      return outcome.done ? { ...outcome, replaced: replacedIn(before, form, now) } : outcome
    })
  }

  /** `seen`: the contact from which the form was filled. Only what differs from it was entered by the officer. */
  const saveContact = (form: ContactForm, seen?: ListedContact): Promise<Outcome> =>
    lastSave.follow(save(form, seen))

  const setContactActive = (contact: ListedContact, active: boolean): Promise<Outcome> =>
    withLatest(contact, 'Toggle failed', async ({ id }) => {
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
    })

  const deleteContact = (contact: ListedContact): Promise<Outcome> =>
    withLatest(contact, 'Delete failed', async ({ id }) => {
      const answer = await userApiRequest(`/poe-contacts/${id}`, { method: 'DELETE', body: {} })
      const failure = userApiFailure(answer, 'Delete failed')
      if (failure) return failed(failure)
      contacts.value = contacts.value.filter((each) => each.id !== id)
      figures.value = { ...figures.value, total: Math.max(0, figures.value.total - 1) }
      return { done: true, message: 'Contact removed from alert routing.' }
    })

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
