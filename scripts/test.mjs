/* Type check, lint, unit tests and the browser journeys, in this order; all of them run. */
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { installPackages, requireBrowser, root, run, tool } from './tools.mjs'

installPackages()
const CHROMIUM_PATH = requireBrowser()
const results = join(root, 'test-results')
rmSync(results, { recursive: true, force: true })
mkdirSync(results, { recursive: true })
const unitReport = join(results, 'unit.json')
const journeyReport = join(results, 'journeys.json')

const steps = [
  ['Type check', () => run(tool('vue-tsc'), ['--noEmit', '-p', 'tsconfig.json'])],
  ['Lint', () => run('npm', ['run', '--silent', 'lint'])],
  [
    'Unit tests',
    () =>
      run(tool('vitest'), [
        'run',
        '--reporter=default',
        '--reporter=json',
        `--outputFile.json=${unitReport}`,
      ]),
  ],
  [
    'Browser journeys',
    () =>
      run(tool('vite'), ['build', '--logLevel', 'warn']) &&
      run(tool('playwright'), ['test', '--reporter=list,json'], {
        CHROMIUM_PATH,
        PLAYWRIGHT_JSON_OUTPUT_FILE: journeyReport,
      }),
  ],
]
const failed = steps.filter(([name, step]) => {
  console.log(`\n— ${name}`)
  return !step()
})

const readReport = (path) => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : {})
const units = readReport(unitReport)
const { stats = {} } = readReport(journeyReport)
const passedTests = (units.numPassedTests ?? 0) + (stats.expected ?? 0) + (stats.flaky ?? 0)
const failedTests = (units.numFailedTests ?? 0) + (stats.unexpected ?? 0)

if (failed.length) console.log(`\nFailed: ${failed.map(([name]) => name).join(', ')}`)
console.log(`\n${passedTests} passed, ${failedTests} failed`)
process.exit(failed.length || !passedTests ? 1 : 0)
