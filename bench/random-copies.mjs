// The long form of test/random-copies/: whatever people do at random, no text of theirs is lost. `VELLORAN_TEST_SEED`
// sets the first seed, so that a failure can be run again.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { HOUSE } from './support/in-folder.mjs'

const RUNS = 4
const AT_ONCE = 4

export default async function randomCopies() {
  await randomRuns('random-copies', 250)
  console.log('no text was lost')
}

/** Runs a random test of the folder `test/` with several seeds at once; fails when any of them does. */
export async function randomRuns(name, usualSteps) {
  const steps = process.env.VELLORAN_TEST_STEPS ?? String(usualSteps)
  const first = Number(process.env.VELLORAN_TEST_SEED ?? Math.floor(Math.random() * 1_000_000))
  const seeds = Array.from({ length: RUNS }, (_, run) => first + run)
  let failed = 0
  const work = async () => {
    for (let seed = seeds.shift(); seed !== undefined; seed = seeds.shift()) {
      const { ok, out } = await run(name, seed, steps)
      console.log(ok ? `  ${/^seed .*/m.exec(out)?.[0] ?? `seed ${seed}`}` : `  seed ${seed} failed:\n${out}`)
      if (!ok) failed++
    }
  }
  console.log(`${RUNS} runs of ${steps} steps:`)
  await Promise.all(Array.from({ length: AT_ONCE }, work))
  if (failed > 0) throw new Error(`${failed} of ${RUNS} runs failed`)
}

function run(name, seed, steps) {
  const program = join(HOUSE, 'node_modules', 'vitest', 'vitest.mjs')
  const child = spawn(process.execPath, [program, 'run', `test/${name}`], {
    cwd: HOUSE,
    env: { ...process.env, NO_COLOR: '1', VELLORAN_TEST_SEED: String(seed), VELLORAN_TEST_STEPS: steps },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let out = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', chunk => (out += chunk))
  return new Promise(done => child.on('close', code => done({ ok: code === 0, out })))
}
