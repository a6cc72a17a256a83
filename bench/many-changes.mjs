// What many changed files at once cost a person: a folder taken back, and a push that meets as many clashes.
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { personAt, share, withCloud } from './support/people.mjs'
import { timed } from './support/timed.mjs'

const RESTORED = 200
const CLASHES = 150
/**
 * The keys must match those of `times` below, or a step would be compared with undefined and never
 * count as slow.
 */
const MOST_MS = { restored: 1000, clashes: 3000 }

export default async function manyChanges() {
  await withCloud(async cloud => {
    const [ann, bob] = ['Ann', 'Bob'].map(name => personAt(cloud, name))
    write(ann, RESTORED, n => `the first text of file ${n}\n`)
    ann.quarn('init', 'plans')
    ann.quarn('push', 'plans')
    share(cloud, ann, bob)
    bob.quarn('clone', 'plans', '--into', '.', '--all')

    write(ann, RESTORED, n => `a slip in file ${n}\n`)
    const restored = timed(() => ann.quarn('restore', 'plans', 'files'))
    // One file stands for all 200 here. The check keeps a quick restore that brought nothing back
    // from passing as a good time.
    if (read(ann, 7) !== 'the first text of file 7\n') throw new Error('the folder was not restored')

    // Both commit their own text to the same 150 files before either pushes, so Ann's push goes
    // through first and Bob's meets a clash in each file.
    for (const person of [ann, bob]) {
      write(person, CLASHES, n => `what ${person.name} makes of file ${n}\n`)
      person.quarn('commit', 'plans', '-m', 'all of them')
    }
    ann.quarn('push', 'plans')
    const clashes = timed(() => bob.quarn('push', 'plans', '--wait'))
    // Counts the places where Ann's version is listed as kept. Without a match the count is
    // undefined, which differs from 150 too and fails the run.
    const kept = bob.quarn('swap', 'plans').match(/ {2}kept: ann/g)?.length
    if (kept !== CLASHES) throw new Error(`${kept} files are in two versions, not ${CLASHES}`)

    const times = { restored, clashes }
    // Each starts several programs, and a busy machine takes many times as long for that as an idle one.
    console.log(`beside ${timed(() => execFileSync(process.execPath, ['-e', '0'])).toFixed(0)} ms for Node.js alone:`)
    console.log(`  a folder of ${RESTORED} changed files restored  ${said(restored, MOST_MS.restored)}`)
    console.log(`  a push that meets ${CLASHES} clashes           ${said(clashes, MOST_MS.clashes)}`)
    // Both times are printed before this can throw, so a slow run still shows its numbers.
    const slow = Object.keys(times).filter(what => times[what] > MOST_MS[what])
    if (slow.length > 0) throw new Error(`slower than wanted: ${slow.join(', ')}`)
  })
}

function fileOf({ home }, n) {
  return join(home, 'plans', 'files', `${n}.txt`)
}

function read(person, n) {
  return readFileSync(fileOf(person, n), 'utf8')
}

function write(person, files, textOf) {
  mkdirSync(dirname(fileOf(person, 0)), { recursive: true })
  for (let n = 0; n < files; n++) writeFileSync(fileOf(person, n), textOf(n))
}

/**
 * Takes milliseconds and prints seconds: 850 with a limit of 1000 gives `0.85 s (aim: 1 s)`,
 * padded so that the columns line up.
 */
function said(ms, most) {
  return `${(ms / 1000).toFixed(2).padStart(6)} s (aim: ${most / 1000} s)`
}
