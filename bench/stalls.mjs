// How long the process stands still while it does for large projects what a page asks of it: films would jump meanwhile.
import { withProgram } from './support/program-run.mjs'

const MOST_MS = 50
/** The tags of a project are one file, read and written in one piece, and the system may tell of thousands of changes at once. */
const IN_ONE_PIECE = { tags: 100, unpacked: 100 }
/** Each begins in an empty folder of its own. */
const PARTS = [
  'projects',
  'history',
  'tokens',
  'tags',
  'restore',
  'clashes',
  'large',
  'unpacked',
  'saved',
  'changed',
  'widened',
]

/** Only a program that is no module of the house may use the engine's store. */
const PROGRAM = `
import { makeSaves } from './bench/support/make-saves.mjs'
import { doPart } from './bench/support/page-work.ts'
await doPart(makeSaves)`

export default async function stalls() {
  const long = []
  for (const part of PARTS) {
    await withProgram(PROGRAM, run => {
      for (const [what, ms] of Object.entries(run(part))) {
        console.log(`  ${what.padEnd(52)} ${ms.toFixed(0).padStart(6)} ms`)
        if (ms > (IN_ONE_PIECE[part] ?? MOST_MS)) long.push(what)
      }
    })
  }
  if (long.length > 0) throw new Error(`stood still for too long: ${long.join(', ')}`)
}
