import type { Router } from 'vue-router'
import { refusedSteps } from '@/frames/alerts/refusedSteps'
import { t } from '@/i18n/displayLanguage'
import { warRoomAddress } from '@/records/warRoomAddress'
import { isAbout, refusedWrites, type RefusedAlertWrite } from '@/sync/alerts/alertQueue'
import { confirmDialog } from '@/ui/dialogs'

/** What an officer did to alerts, was refused, and has not been told of. */
export const untoldRefusals = (userId: number | undefined): readonly RefusedAlertWrite[] =>
  refusedWrites.value.filter(({ uid, is_told }) => uid === Number(userId) && !is_told)

/** The war room shows by itself what was refused of its alert. */
function isSaidHere({ currentRoute }: Router, write: RefusedAlertWrite): boolean {
  const { name, params, query } = currentRoute.value
  const client_uuid = query.alert ? String(query.alert) : undefined
  return name === 'AlertWarRoom' && isAbout({ id: Number(params.id), client_uuid })(write)
}

/** Tells of all of them together, each alert by name; gives the page to go to when the officer wants to look. */
export async function tellOfRefusals(
  router: Router,
  refused: readonly RefusedAlertWrite[],
): Promise<string | null> {
  const news = refused.filter((write) => !isSaidHere(router, write))
  const [first] = news
  if (!first) return null
  const nameOf = ({ alert_name, alert_id }: RefusedAlertWrite) => alert_name || `#${alert_id}`
  const names = [...new Set(news.map(nameOf))]
  const said = names.map((name) => {
    const steps = refusedSteps(news.filter((write) => nameOf(write) === name))
    return [name, ...steps.map(({ title, reason }) => `${title}. ${reason}`)].join('\n')
  })
  const isOne = names.length === 1
  const isToBeSeen = await confirmDialog({
    title: t(isOne ? 'Look at this alert again' : 'Look at these alerts again'),
    message: said.join('\n\n'),
    confirm: t(isOne ? 'See the alert' : 'See the alerts'),
    cancel: t('OK'),
  })
  if (!isToBeSeen) return null
  return isOne ? warRoomAddress({ id: first.alert_id, client_uuid: first.alert_uuid }) : '/alerts'
}
