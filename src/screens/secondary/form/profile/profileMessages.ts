import { computed } from 'vue'
import { t } from '@/i18n/displayLanguage'
import type { CaseForm } from '../createCaseForm'
import { profileFaults } from './profileChecks'
import type { ProfileField } from './profileForm'

/** What is missing, beside its field: from the first attempt to go on until it is there. */
export function useProfileMessages({ state }: CaseForm): (field: ProfileField) => string {
  const faults = computed(() => profileFaults(state.profile))
  return (field) => (state.profileErrors[field] && faults.value[field] ? t(faults.value[field]) : '')
}
