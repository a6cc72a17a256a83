import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { relative } from 'node:path'

/** More than these did not fail by chance. */
const AGAIN_MOST = 10

/**
 * Ends the tests with one plain line, for readers that know no test runner's own format. Where a file for the outcome is
 * named, it takes the few test files that failed, which are run once more; the line then comes behind those.
 */
export default class ClosingLine {
  onTestRunEnd(modules, errors) {
    const outcome = process.env.VELLORAN_TEST_OUTCOME
    const before = outcome && existsSync(outcome) ? JSON.parse(readFileSync(outcome, 'utf8')).count : undefined
    const failed = modules.filter(module => module.state() === 'failed')
    const passed = modules.filter(module => module.state() !== 'failed')
    // An error outside of every test is nobody's to try again.
    const mayTryAgain = outcome && !before && errors.length === 0 && failed.length <= AGAIN_MOST
    if (mayTryAgain && failed.length > 0) {
      const again = failed.map(({ moduleId }) => relative('.', moduleId))
      writeFileSync(outcome, JSON.stringify({ again, count: countOf(passed) }))
      return
    }
    const count = countOf(modules, before)
    console.log(`\n${count.passed} passed, ${count.failed} failed, ${count.skipped} skipped`)
  }
}

function countOf(modules, before = { passed: 0, failed: 0, skipped: 0, pending: 0 }) {
  const count = { ...before }
  for (const module of modules) {
    for (const test of module.children.allTests()) count[test.result().state]++
    // A file that could not be loaded has no tests to count.
    if (module.state() === 'failed' && [...module.children.allTests('failed')].length === 0) count.failed++
  }
  return count
}
