// The long form of test/random-news.test.ts: whatever people do at random, the news tell each thing once.
// `VELLORAN_TEST_SEED` sets the first seed, so that a failure can be run again.
import { randomRuns } from './random-copies.mjs'

export default async function randomNews() {
  await randomRuns('random-news', 200)
  console.log('the news told everything, and each thing once')
}
