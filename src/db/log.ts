const COLOURS: Record<string, string> = { INFO: '#1d4ed8', WARN: '#b4460a', ERROR: '#b91c1c' }

export function dbLog(level: string, message: string): void {
  const time = new Date().toISOString().slice(11, 23)
  const line = `[POE-DB][${level}] ${time} — ${message}`
  const colour = COLOURS[level]
  if (colour) console.log(`%c${line}`, `color:${colour};font-weight:bold`)
  else console.log(line)
}
