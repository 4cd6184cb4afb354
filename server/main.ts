import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { accountsOf } from './accounts'
import { startServer } from './app'
import { DEMO_PASSES_PATH, demoPassesOf } from './demoPasses'
import type { ResetMail } from './resource'

const {
  PORT = '8080',
  HOST,
  DATA_DIR = '.data',
  DEMO_PASSWORD,
  DEMO_CASE,
  TEST_CONTROLS,
  PLAIN_SERVER,
  APP_ADDRESS,
} = process.env
const mailDir = join(DATA_DIR, 'mail')

/** There is no mail server here: the message lies in a file until somebody reads it. */
function sendMail({ to, username, code }: ResetMail): void {
  mkdirSync(mailDir, { recursive: true })
  const message = `To: ${to}\nSubject: Password reset\n\nYour reset code is ${code}. It expires in 15 minutes.\n`
  writeFileSync(join(mailDir, `${username}.txt`), message, { mode: 0o600 })
}

const server = await startServer({
  port: Number(PORT),
  host: HOST,
  dataDir: DATA_DIR,
  demoPassword: DEMO_PASSWORD,
  demoCase: DEMO_CASE !== '0',
  testControls: TEST_CONTROLS === '1',
  isPlain: PLAIN_SERVER === '1',
  sendMail,
}).catch((error: NodeJS.ErrnoException) => {
  console.error(
    error.code === 'EADDRINUSE'
      ? `Port ${PORT} is taken. Set PORT to another one.`
      : `The server could not start: ${error.message}`,
  )
  process.exit(1)
})

const accounts = [...accountsOf(server.database).all()]
const address = APP_ADDRESS ?? server.address.replace('127.0.0.1', 'localhost')
const passes = demoPassesOf(server.database)
const password = DEMO_PASSWORD ? 'as set in DEMO_PASSWORD' : 'screening'
console.log(`
  ${address}

  Demonstration accounts, password ${password}:
${accounts
  .map(({ username, poe_code, district_code, province_code, country_code, has_demo_password }) => {
    const place = poe_code ?? district_code ?? province_code ?? country_code
    return `    ${username.padEnd(22)}${place}${has_demo_password ? '' : '  (has its own password)'}`
  })
  .join('\n')}
${passes.length ? `\n  Travellers' health passes, to scan at ${address}/api${DEMO_PASSES_PATH} or to type:\n` : ''}${passes
  .map(({ about, token }) => `    ${about.padEnd(30)}${token}\n`)
  .join('')}
  Records are kept in ${DATA_DIR}, password-reset mails in ${mailDir}.
`)

for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.once(signal, () => void server.close().then(() => process.exit(0)))
