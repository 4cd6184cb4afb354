import { watch } from 'vue'
import type { Router } from 'vue-router'
import { onPageEvent } from '@/core/pageEvents'
import { dbGet } from '@/db/operations'
import { STORES } from '@/db/schema'
import { t, tWith } from '@/i18n/displayLanguage'
import { FINAL_DISPOSITIONS } from '@/records/caseOutcome'
import { forgetOvertaken, overtakenCasesOf } from '@/sync/overtakenCases'
import { confirmDialog } from '@/ui/dialogs'
import { signedInUser } from './signedInUser'

async function outcomeOf(caseUuid: string): Promise<string> {
  const record = await dbGet(STORES.SECONDARY_SCREENINGS, caseUuid).catch(() => null)
  const disposition = FINAL_DISPOSITIONS.find(({ value }) => value === record?.final_disposition)?.label
  return [record?.traveler_full_name, disposition && t(disposition), record?.risk_level]
    .filter(Boolean)
    .join(' · ')
}

/**
 * Tells an officer whose case somebody else had finished first what holds now, and that the own answers were not
 * taken: at once, or when he is back at this phone.
 */
export function followOvertakenCases(router: Router): void {
  let telling = false

  async function tell(): Promise<void> {
    if (telling) return
    telling = true
    try {
      for (;;) {
        const userId = signedInUser.value?.id
        const [next] = overtakenCasesOf(userId)
        if (!next) return
        const outcome = await outcomeOf(next.caseUuid)
        const isToBeSeen = await confirmDialog({
          title: t('This case had already been finished'),
          message: tWith('What holds: {outcome}. What you entered afterwards was not taken over.', {
            outcome: outcome || '–',
          }),
          confirm: t('See the case'),
          cancel: t('OK'),
        })
        // It stays for its officer when the phone went to somebody else meanwhile.
        if (signedInUser.value?.id !== userId) return
        forgetOvertaken(next.caseUuid)
        if (isToBeSeen)
          await router.push({ path: '/secondary-screening/records', query: { open: next.caseUuid } })
      }
    } finally {
      telling = false
    }
  }

  onPageEvent('case-overtaken', () => void tell())
  watch(signedInUser, () => void tell(), { immediate: true })
}
