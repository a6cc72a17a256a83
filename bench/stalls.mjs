// How long the process stands still while it does for large projects what a page asks of it: films would jump meanwhile.
import { withProgram } from './support/program-run.mjs'

const MOST_MS = 50
/** The tags of a project are one file, which is read and written in one piece. */
const MOST_TAGS_MS = 100
/** Each begins in an empty folder of its own. */
const PARTS = ['history', 'tokens', 'tags', 'restore', 'clashes', 'large', 'unpacked', 'saved', 'widened']

export default async function stalls() {
  const long = []
  for (const part of PARTS) {
    await withProgram('stalls', "import './bench/support/page-work.ts'", run => {
      for (const [what, ms] of Object.entries(run(part))) {
        console.log(`  ${what.padEnd(52)} ${ms.toFixed(0).padStart(6)} ms`)
        if (ms > (part === 'tags' ? MOST_TAGS_MS : MOST_MS)) long.push(what)
      }
    })
  }
  if (long.length > 0) throw new Error(`stood still for too long: ${long.join(', ')}`)
}
