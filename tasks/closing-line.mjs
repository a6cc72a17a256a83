import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { relative } from 'node:path'

/** Ends a test run with one plain line, for readers that know no test runner's own format. */
export default class ClosingLine {
  onTestRunEnd(modules, errors) {
    // Files that failed may be run once more: the others count with them then.
    const file = process.env.VELLORAN_TEST_OUTCOME
    const before = file && existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).count : undefined
    const failed = modules.filter(module => module.state() === 'failed')
    const passed = countOf(
      modules.filter(module => module.state() !== 'failed'),
      before,
    )
    const count = countOf(failed, passed)
    console.log(`\n${count.passed} passed, ${count.failed} failed, ${count.skipped} skipped`)
    // An error outside of every test is nobody's to try again.
    const again = errors.length === 0 ? failed.map(({ moduleId }) => relative('.', moduleId)) : []
    if (file) writeFileSync(file, JSON.stringify({ failed: again, count: passed }))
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
