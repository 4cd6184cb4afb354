/* Prints what the application costs. It judges nothing: a reader does. */
import { installPackages, requireBrowser, run, tool } from './tools.mjs'

installPackages()
const env = { CHROMIUM_PATH: requireBrowser() }
run(tool('vite'), ['build', '--logLevel', 'warn'])
for (const part of ['engine', 'sync', 'case', 'case-form', 'browser', 'lists', 'year']) {
  console.log(`\n— ${part}`)
  run(tool('tsx'), [`scripts/bench-${part}.ts`], env)
}
