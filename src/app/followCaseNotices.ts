import { watch } from 'vue'
import type { Router } from 'vue-router'
import { onPageEvent } from '@/core/pageEvents'
import { codeText } from '@/core/text'
import { dbGet } from '@/db/operations'
import type { SecondaryCase } from '@/db/recordTypes'
import { STORES } from '@/db/schema'
import { t, tWith } from '@/i18n/displayLanguage'
import { caseName } from '@/records/caseName'
import { FINAL_DISPOSITIONS } from '@/records/caseOutcome'
import { flushAlertOutbox } from '@/sync/alerts/alertOutbox'
import { noteTold, refusedWrites } from '@/sync/alerts/alertQueue'
import { caseNoticesFor, forgetNotice, type CaseNotice } from '@/sync/caseNotices'
import { inTurn } from '@/sync/turns'
import { confirmDialog, noticeDialog } from '@/ui/dialogs'
import { fieldLeft } from './fieldLeft'
import { tellOfRefusals, untoldRefusals } from './refusedChanges'
import { signedInUser } from './signedInUser'

const nameOf = (record: SecondaryCase | null) => (record && caseName(record)) || t('Traveler')

function outcomeOf(record: SecondaryCase | null): string {
  const disposition = FINAL_DISPOSITIONS.find(({ value }) => value === record?.final_disposition)?.label
  return [nameOf(record), disposition && t(disposition), record?.risk_level].filter(Boolean).join(' · ')
}

const YET_TO_FINISH = {
  voided: [
    'Screening voided',
    'The first screening of {name} was voided while you examine the traveller. The case stays open: finish it.',
  ],
  cancelled: [
    'Referral cancelled',
    'The referral of {name} was cancelled while you examine the traveller. The case stays open: finish it.',
  ],
} as const

const wordsFor = ({ kind, found = [] }: CaseNotice, record: SecondaryCase | null) => {
  switch (kind) {
    case 'voided':
    case 'cancelled': {
      const [title, message] = YET_TO_FINISH[kind]
      return { title: t(title), message: tWith(message, { name: nameOf(record) }) }
    }
    case 'overtaken':
      return {
        title: t('This case had already been finished'),
        message: [
          tWith('What holds: {outcome}.', { outcome: outcomeOf(record) }),
          Object.keys(record?.left_out ?? {}).length &&
            t('What you had entered was not taken over. You can read it with the case.'),
        ]
          .filter(Boolean)
          .join(' '),
      }
    case 'decided-without':
      return {
        title: t('Look at this case again'),
        message: tWith('The case of {name} was finished without findings that a colleague has recorded.', {
          name: nameOf(record),
        }),
      }
    case 'contradicted':
      return {
        title: t('A colleague worked on the same case'),
        message: tWith('You entered something else than your colleague for {name}. What you entered holds.', {
          name: nameOf(record),
        }),
      }
    case 'found':
      return {
        title: t('A colleague found what you had ruled out'),
        message: tWith('{name}: {findings}. This holds until somebody takes it back in the case.', {
          name: nameOf(record),
          findings: found.map(codeText).join(', '),
        }),
      }
  }
}

/** Tells of all that was done to one case; gives the page to go to, when the officer wants to see it. */
async function tellOf(notices: readonly CaseNotice[]) {
  const { caseUuid } = notices[0]!
  const record = await dbGet(STORES.SECONDARY_SCREENINGS, caseUuid).catch(() => null)
  const [first, ...others] = notices.map((notice) => wordsFor(notice, record))
  const title = first!.title
  const message = [first!.message, ...others.map((words) => `${words.title}\n${words.message}`)].join('\n\n')
  // He has that case before him.
  if (notices.some(({ kind }) => kind in YET_TO_FINISH)) {
    await noticeDialog(title, message)
    return null
  }
  const isToBeSeen = await confirmDialog({ title, message, confirm: t('See the case'), cancel: t('OK') })
  return isToBeSeen ? { path: '/secondary-screening/records', query: { open: caseUuid } } : null
}

/**
 * Tells an officer what others did to a case that he worked on, and which of his changes to alerts were refused: as
 * soon as he types nothing, or when he is back at this phone.
 */
export function followCaseNotices(router: Router): void {
  let telling = false
  const refusedNow = () => untoldRefusals(signedInUser.value?.id)

  async function tell(): Promise<void> {
    if (telling) return
    telling = true
    try {
      while (caseNoticesFor(signedInUser.value?.id).length || refusedNow().length) {
        // What else waits is judged first: a closing and its outcome are told of together.
        if (refusedNow().length) await flushAlertOutbox()
        // The form may tell of it by itself once the case has been sent.
        for (const { caseUuid } of caseNoticesFor(signedInUser.value?.id))
          await inTurn(caseUuid, async () => {})
        await fieldLeft()
        const userId = signedInUser.value?.id
        const waiting = caseNoticesFor(userId)
        const notices = waiting.filter(({ caseUuid }) => caseUuid === waiting[0]!.caseUuid)
        const refused = refusedNow()
        const page = await (notices.length ? tellOf(notices) : tellOfRefusals(router, refused))
        // It stays for its officer when the phone went to somebody else meanwhile.
        if (signedInUser.value?.id !== userId) continue
        if (notices.length) notices.forEach(forgetNotice)
        else noteTold(refused)
        if (page) await router.push(page)
      }
    } finally {
      telling = false
    }
  }

  onPageEvent('case-notice', () => void tell())
  watch([signedInUser, refusedWrites], () => void tell(), { immediate: true })
}
