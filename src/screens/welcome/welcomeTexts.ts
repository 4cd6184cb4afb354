/*
 * Supplies the words that address the user: a greeting by hour, a first name, a role label and a
 * two-part role brief. Label and brief draw on one table keyed by role, and each has its own
 * fallback for a role that the table lacks. The brief also fills in the user's point of entry or
 * area, so it needs the whole user and not just the role.
 */
import { isKnownRole, type Role } from '@/access/roles'
import { roleScope } from '@/access/scope'
import type { SessionRecord } from '@/access/session'
import { codeText } from '@/core/text'
import { poeDisplayName } from '@/services/poe/poeNames'

type User = Partial<SessionRecord>

/**
 * Expects an hour from 0 to 23. Night runs over midnight, from 21 up to and including 4, which is
 * why its test joins two ranges with "or".
 */
export function greetingAt(hour: number): string {
  if (hour < 5 || hour >= 21) return 'Good night'
  if (hour < 12) return 'Good morning'
  return hour < 17 ? 'Good afternoon' : 'Good evening'
}

export function firstNameOf({ full_name, name, username }: User): string {
  // `||` passes over empty strings as well as missing names.
  const shown = full_name || name || username || ''
  // Trimming first keeps a leading space from making the first part empty: ' Ana Maria ' gives
  // 'Ana'. An empty text splits into one empty part, which becomes 'Officer'.
  return shown.trim().split(/\s+/)[0] || 'Officer'
}

interface RoleTexts {
  label: string
  /** `place` is the point of entry or the unit that the user answers for. */
  lead: (place: { poe: string; scope: string | null }) => string
  brief: string
}

const CAPTURE_BRIEF =
  'Capture every arriving, departing and transiting traveller. Fever + any symptom → refer.'

/**
 * The `Record` over `Role` makes the compiler ask for an entry here when a role is added.
 */
const ROLE_TEXTS: Readonly<Record<Role, RoleTexts>> = {
  NATIONAL_ADMIN: {
    label: 'National Admin',
    lead: () => 'National oversight is active.',
    brief: 'You see everything country-wide. Use the admin panel for configuration.',
  },
  PHEOC_OFFICER: {
    label: 'PHEOC Officer',
    // `scope` can be null, so the sentence needs words that fit without a code.
    lead: ({ scope }) => `PHEOC command centre — ${scope ?? 'your province'} at a glance.`,
    brief: 'Your region is visible end-to-end. Escalate to national when thresholds trigger.',
  },
  DISTRICT_SUPERVISOR: {
    label: 'District Supervisor',
    lead: ({ scope }) => `District supervision — ${scope ?? 'your district'}.`,
    brief: 'Watch alerts across your district. Intelligence and history are one tap away.',
  },
  POE_ADMIN: {
    label: 'POE Administrator',
    // `poe` brings its own separator, or is empty, so no space belongs before it: the result ends
    // in 'administration · QL-X.' or just 'administration.'.
    lead: ({ poe }) => `POE administration${poe}.`,
    brief: 'You manage this POE — users, contacts, and the operational picture.',
  },
  POE_PRIMARY: {
    label: 'Primary Screener',
    lead: ({ poe }) => `Primary screening station ready${poe}.`,
    brief: CAPTURE_BRIEF,
  },
  POE_SECONDARY: {
    label: 'Secondary Officer',
    lead: ({ poe }) => `Secondary screening desk${poe}.`,
    brief: 'Work the referral queue. Elevated referrals first. Every case creates an IHR-ready record.',
  },
  POE_DATA_OFFICER: {
    label: 'Data Officer',
    lead: ({ poe }) => `Data officer — aggregated reporting${poe}.`,
    brief: 'Submit aggregated reports on schedule. Overdue templates block compliance.',
  },
  SCREENER: {
    label: 'Screener',
    lead: ({ poe }) => `Screening station ready${poe}.`,
    brief: CAPTURE_BRIEF,
  },
}

/**
 * Lowers everything first, since the pattern only raises the first character of each word: 'PORT
 * NURSE' becomes 'Port Nurse'.
 */
const inTitleCase = (text: string): string =>
  text.toLowerCase().replace(/(^|\s)\S/g, (start) => start.toUpperCase())

export function roleLabelOf({ role_key }: User): string {
  if (!role_key) return 'Officer'
  // The table's keys are in capitals, so 'poe_admin' is found as POE_ADMIN. An unknown role goes
  // through `codeText` with its key as written.
  const role = role_key.toUpperCase()
  return isKnownRole(role) ? ROLE_TEXTS[role].label : inTitleCase(codeText(role_key))
}

/** What the user is here for, in a line, and how to go about it. */
export function roleBriefOf(user: User): { lead: string; brief: string } {
  // Also covers a missing role. The key is not raised to capitals here, so 'poe_admin' has a label
  // but gets this text as its brief.
  if (!isKnownRole(user.role_key))
    return {
      lead: 'Profile incomplete — your account has no role assigned.',
      brief: 'Sign out and back in to refresh your session, or contact your administrator if this persists.',
    }
  const { lead, brief } = ROLE_TEXTS[user.role_key]
  // Without a code the text is empty, and the lead closes with its full stop directly.
  const poe = user.poe_code ? ` · ${poeDisplayName(user.poe_code)}` : ''
  return { lead: lead({ poe, scope: roleScope(user).code }), brief }
}
