/* Opens the screens, leaves a picture of each, and prints what no picture shows. */
import { installPackages, requireBrowser, run, tool } from './tools.mjs'

installPackages()
const env = { CHROMIUM_PATH: requireBrowser(), NODE_ENV: 'development' }
process.exit(run(tool('tsx'), ['scripts/look/main.ts', ...process.argv.slice(2)], env) ? 0 : 1)
