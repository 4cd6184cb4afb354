const IN_LINK = /\/self-screen\/(?:verify|pass)\/([A-Za-z0-9._-]+)/
/** The traveller's reference, then the code that only the server can judge. */
const BARE = /^[A-Za-z0-9_-]+\.[0-9a-fA-F]{16,}$/

function lastSegment(text: string): string | undefined {
  try {
    return new URL(text).pathname.split('/').filter(Boolean).at(-1)
  } catch {
    return undefined
  }
}

/** What a pass's QR code or a typed text asks the server about; null when it is no pass. */
export function parsePassToken(scanned: unknown): string | null {
  const text = String(scanned ?? '').trim()
  const inLink = IN_LINK.exec(text)?.[1]
  const token = inLink ?? (BARE.test(text) ? text : lastSegment(text))
  if (!token || (!inLink && !token.includes('.'))) return null
  // In an address these mean another path, encoded or not.
  return /^\.{1,2}$/.test(token) ? null : token
}
