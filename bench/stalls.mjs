// How long the process stands still while it does for large projects what a page asks of it: films would jump meanwhile.
import { withProgram } from './support/program-run.mjs'

const MOST_MS = 50
/** Each begins in an empty folder of its own. */
const PARTS = ['history', 'tokens', 'tags', 'restore', 'clashes', 'large', 'unpacked', 'saved', 'widened']

export default async function stalls() {
  const long = []
  for (const part of PARTS) {
    await withProgram('stalls', "import './bench/support/page-work.ts'", run => {
      for (const [what, ms] of Object.entries(run(part))) {
        console.log(`  ${what.padEnd(52)} ${ms.toFixed(0).padStart(6)} ms`)
        if (ms > MOST_MS) long.push(what)
      }
    })
  }
  if (long.length > 0) throw new Error(`stood still for more than ${MOST_MS} ms: ${long.join(', ')}`)
}
