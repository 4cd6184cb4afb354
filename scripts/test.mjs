/* Type check, lint, unit tests and the browser journeys; all of them run. */
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { installPackages, requireBrowser, root, run, runBeside, tool } from './tools.mjs'

installPackages()
const CHROMIUM_PATH = requireBrowser()
const results = join(root, 'test-results')
// Reports of an earlier run must go, or a step that dies before writing its own would have the old
// figures counted.
rmSync(results, { recursive: true, force: true })
mkdirSync(results, { recursive: true })
const unitReport = join(results, 'unit.json')
const journeyReport = join(results, 'journeys.json')

const steps = [
  [
    'Types, style and build',
    async () => {
      // The three run side by side and all are waited for, so one failure does not keep the others
      // from reporting.
      const checks = await Promise.all([
        runBeside(tool('vue-tsc'), ['--noEmit', '-p', 'tsconfig.json']),
        runBeside('npm', ['run', '--silent', 'lint']),
        runBeside(tool('vite'), ['build', '--logLevel', 'warn']),
      ])
      return checks.every(Boolean)
    },
  ],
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
      run(tool('playwright'), ['test', '--reporter=list,json'], {
        CHROMIUM_PATH,
        PLAYWRIGHT_JSON_OUTPUT_FILE: journeyReport,
      }),
  ],
]
const failed = []
for (const [name, step] of steps) {
  const began = Date.now()
  console.log(`\n— ${name}`)
  // A failed step is only noted, and the loop goes on to the next; `await` takes plain results and
  // promises alike.
  if (!(await step())) failed.push(name)
  console.log(`${name}: ${Math.round((Date.now() - began) / 1000)} s`)
}

/**
 * A missing report counts as an empty one, so its figures become 0 below.
 */
const readReport = (path) => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : {})
const units = readReport(unitReport)
const { stats = {} } = readReport(journeyReport)
/**
 * Flaky journeys, which passed only when repeated, count as passed.
 */
const passedTests = (units.numPassedTests ?? 0) + (stats.expected ?? 0) + (stats.flaky ?? 0)
const failedTests = (units.numFailedTests ?? 0) + (stats.unexpected ?? 0)

if (failed.length) console.log(`\nFailed: ${failed.join(', ')}`)
console.log(`\n${passedTests} passed, ${failedTests} failed`)
// A run in which no test passed fails as well, even when every step reported success.
process.exit(failed.length || !passedTests ? 1 : 0)
