import type { InputHTMLAttributes } from 'vue'

const AS_TYPED = { autocapitalize: 'none', autocorrect: 'off', spellcheck: false } as const

/** The keyboard and the corrections that suit what is typed. */
export const TEXT_KINDS = {
  text: { type: 'text' },
  name: { type: 'text', autocapitalize: 'words', autocorrect: 'off', autocomplete: 'off', spellcheck: false },
  /** Document numbers and the like. */
  code: { ...AS_TYPED, type: 'text', autocapitalize: 'characters', autocomplete: 'off' },
  username: { ...AS_TYPED, type: 'text', autocomplete: 'username' },
  password: { ...AS_TYPED, type: 'password', autocomplete: 'current-password' },
  email: { ...AS_TYPED, type: 'email', inputmode: 'email' },
  phone: { type: 'tel', inputmode: 'tel' },
  /** Kept as text, so that nothing typed is lost to the browser's idea of a number. */
  decimal: { type: 'text', inputmode: 'decimal', autocomplete: 'off' },
  whole: { type: 'text', inputmode: 'numeric', autocomplete: 'off' },
  date: { type: 'date' },
  lines: {},
} as const satisfies Record<string, InputHTMLAttributes & { autocorrect?: string }>

export type TextKind = keyof typeof TEXT_KINDS
