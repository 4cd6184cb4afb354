import type { SecondaryCase } from '@/db/recordTypes'

/** How officers know a case: by its traveller. Until the profile is saved, that is the name that its form shows. */
export function caseName({ traveler_full_name, form_draft }: SecondaryCase): string | null {
  const drafts = Object.values(form_draft ?? {}) as { to?: { profile: { traveler_full_name?: string } } }[]
  return traveler_full_name || drafts.at(-1)?.to?.profile.traveler_full_name || null
}
