import { computed, ref, shallowRef, watch } from 'vue'
import { readSignedInUser } from '@/access/session'
import { keepTyped } from '@/frames/keepTyped'
import { usePoeBundle } from '@/frames/useReferenceData'
import {
  defaultLevel,
  emptyContactForm,
  escalationTargets,
  formOf,
  prefillFromSystemUser,
  type ContactForm,
  type SystemUser,
} from './contactForm'
import type { ContactFilters } from './contactFilters'
import { countryOfPoes, regionOfDistricts, regionOfPlace } from './placement'
import { useSystemUsers, type ListedContact, type Outcome, type useContacts } from './useContacts'

type Contacts = ReturnType<typeof useContacts>

/** The form for one contact, new or known. Each opening starts it afresh. */
export function useContactEditor({ contacts, figures, saveContact }: Contacts, filters: ContactFilters) {
  const isOpen = ref(false)
  const form = ref<ContactForm>(emptyContactForm())
  /** The form that is on its way: the officer may have gone on to another contact. */
  const saving = shallowRef<ContactForm | null>(null)
  const fault = shallowRef<Outcome | null>(null)
  const bundle = usePoeBundle()
  const poes = computed(() => bundle.value?.poes ?? [])
  let opened = ''
  let seen: ListedContact | undefined
  const systemUsers = useSystemUsers()
  watch(form, () => (fault.value = null), { deep: true })

  const targets = computed(() => escalationTargets(contacts.value, form.value))

  const loadCandidates = () => systemUsers.loadSystemUsers(form.value.district_code, form.value.poe_code)

  function open(filled: ContactForm, from?: ListedContact): void {
    form.value = filled
    seen = from
    opened = JSON.stringify(filled)
    fault.value = null
    systemUsers.forget()
    isOpen.value = true
  }

  function openNewContact(): void {
    const user = readSignedInUser()
    const { country_label, managed_districts } = figures.value
    const country = country_label || countryOfPoes(poes.value)
    const district = user.district_code || filters.district
    // Without a district the country's first region would stand for every province's officer.
    const byManaged = user.role_key === 'PHEOC_OFFICER' && !district
    const region =
      (byManaged && regionOfDistricts(poes.value, country, managed_districts)) ||
      regionOfPlace(poes.value, country, district)
    open({
      ...emptyContactForm(),
      level: defaultLevel(user),
      country_code: country,
      province_code: region,
      district_code: district,
      poe_code: user.poe_code || filters.poe,
    })
    void loadCandidates()
  }

  function openEditContact(contact: ListedContact): void {
    // The list does not hold yet what is on its way: that form goes on.
    if (saving.value?.id === contact.id) return open(saving.value, contact)
    const filled = formOf(contact)
    const province_code = regionOfPlace(poes.value, filled.country_code, filled.district_code)
    open({ ...filled, province_code }, contact)
  }

  const takeCandidate = (candidate: SystemUser) =>
    prefillFromSystemUser(form.value, candidate, readSignedInUser())

  /** The report of a save; a failure is kept beside the form, which stays as it is. */
  async function save(): Promise<Outcome | null> {
    if (saving.value) return null
    fault.value = null
    const saved = (saving.value = form.value)
    const outcome = await saveContact(saved, seen)
    saving.value = null
    if (form.value === saved) {
      // Closed meanwhile, a refused one comes back with what was typed.
      isOpen.value = !outcome.done
      if (!outcome.done) fault.value = outcome
    }
    return outcome
  }

  const isChanged = () => isOpen.value && JSON.stringify(form.value) !== opened
  keepTyped(() => isOpen.value && `contact ${form.value.id ?? 'new'}`, form, isChanged)

  return {
    /** Whether something typed would be lost. */
    isChanged,
    discard: () => void (isOpen.value = false),
    isOpen,
    saving,
    form,
    fault,
    poes,
    targets,
    candidates: systemUsers.candidates,
    isLoadingCandidates: systemUsers.isLoading,
    loadCandidates,
    takeCandidate,
    openNewContact,
    openEditContact,
    save,
  }
}

export type ContactEditorState = ReturnType<typeof useContactEditor>
