// The long form of test/random-desks.test.ts: however people, terminals and AI agents get in each other's way, no line is
// lost. `VELLORAN_TEST_SEED` sets the first seed; what happens at once makes each run another one all the same.
import { randomRuns } from './random-copies.mjs'

export default async function randomDesks() {
  await randomRuns('random-desks', 60)
  console.log('no line was lost, and the windows told how it stands')
}
