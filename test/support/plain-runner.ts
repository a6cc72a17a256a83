// What a file of tests needs of the test runner, for a process in which the runner itself can't run: Electron's own.
import { chai, JestAsymmetricMatchers, JestChaiExpect, JestExtend } from '@vitest/expect'

type Step = () => unknown
type Expectation = Record<string, (...wanted: unknown[]) => Promise<void>>

const POLL_MS = 50
const PATIENCE_MS = 30_000
const steps = { before: [] as Step[], beforeEach: [] as Step[], after: [] as Step[] }
const tests: Array<{ name: string; run: Step }> = []

for (const plugin of [JestExtend, JestChaiExpect, JestAsymmetricMatchers]) chai.use(plugin)

export const beforeAll = (step: Step) => void steps.before.push(step)
export const beforeEach = (step: Step) => void steps.beforeEach.push(step)
export const afterAll = (step: Step) => void steps.after.push(step)
export const test = (name: string, run: Step) => void tests.push({ name, run })
export const vi = { setConfig() {} }
export const expect = Object.assign((value: unknown) => chai.expect(value), { poll })

function poll(look: () => unknown, { interval = POLL_MS, timeout = PATIENCE_MS } = {}): Expectation {
  const asked = async (matcher: string, wanted: unknown[]) => {
    for (const end = performance.now() + timeout; ; await new Promise(later => setTimeout(later, interval))) {
      try {
        const held = chai.expect(await look()) as unknown as Record<string, (...wanted: unknown[]) => void>
        held[matcher]!(...wanted)
        return
      } catch (error) {
        if (performance.now() > end) throw error
      }
    }
  }
  return new Proxy(
    {},
    {
      get:
        (_, matcher) =>
        (...wanted: unknown[]) =>
          asked(String(matcher), wanted),
    },
  )
}

/** Runs all tests that the imported files have named; answers how many failed. */
export async function runTests(): Promise<number> {
  let failed = 0
  for (const step of steps.before) await step()
  for (const { name, run } of tests) {
    try {
      for (const step of steps.beforeEach) await step()
      await run()
      console.log(`held    ${name}`)
    } catch (error) {
      failed++
      console.log(`FAILED  ${name}\n${(error as Error).stack}`)
    }
  }
  for (const step of steps.after) await step()
  console.log(`\n${tests.length - failed} passed, ${failed} failed`)
  return failed
}
