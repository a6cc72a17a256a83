// How long the process stands still while it does for large projects what a page asks of it: films would jump meanwhile.
// Machines differ, and so do their hours: it is judged by how long a fixed piece of work takes beside it.
import { withProgram } from './support/program-run.mjs'

/** In such pieces, of which each takes 10 ms on a calm machine: 50 ms there. */
const MOST = 5
/** The tags of a project are one file, read and written at once, and the system may tell of thousands of changes at once. */
const MOST_AT_ONCE = { tags: 10, unpacked: 10 }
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
      for (const [what, { ms, pieceMs }] of Object.entries(run(part))) {
        const pieces = ms / pieceMs
        const took = `${ms.toFixed(0).padStart(6)} ms, ${pieces.toFixed(1).padStart(4)} times a piece of ${pieceMs.toFixed(1)} ms`
        console.log(`  ${what.padEnd(52)} ${took}`)
        if (pieces > (MOST_AT_ONCE[part] ?? MOST)) long.push(what)
      }
    })
  }
  if (long.length > 0) throw new Error(`stood still for too long: ${long.join(', ')}`)
}
