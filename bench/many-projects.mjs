// How soon the first window of a new browser profile has words when many projects are listed, beside one, and how many
// engine processes that starts. Nobody has touched the projects since they were listed.
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { application, end } from './support/application.mjs'
import { findingsOf } from './support/findings.mjs'
import { inFolder, KELM } from './support/in-folder.mjs'
import { median } from './support/median.mjs'
import { familyOf, processorMs } from './support/used-by-processes.mjs'

const ROUNDS = 3
const MORE_MS = 1000
/** Once no engine was started for this long, all are taken up. */
const QUIET_MS = 5000

/**
 * Runs as a process of its own, with the target folder and the number of projects as arguments. It
 * adds the projects one by one, waiting for each import, so that project0 is the oldest and the
 * highest number the newest.
 */
const PROGRAM = `
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { addFolder } from './src/vault/folders/add-folder.ts'
import { startVault } from './src/vault/start.ts'
startVault()
const [folder, count] = process.argv.slice(2)
for (let n = 0; n < count; n++) {
  const project = join(folder, 'project' + n)
  mkdirSync(project)
  for (let file = 0; file < 20; file++) writeFileSync(join(project, file + '.txt'), 'text ' + file)
  const added = await addFolder(project, { awaitImport: true })
  if (!added.ok) throw new Error(added.error)
}
console.log('{}')
process.exit()`

export default async function manyProjects(many = 50) {
  // The second measurement starts when the first is over, so the two do not compete for the
  // processor.
  const [one, all] = [await started(1), await started(many)]
  for (const [count, { word, engines, used }] of [
    [1, one],
    [many, all],
  ]) {
    const costs = `${engines} engine processes, ${(used / 1000).toFixed(1)} s of processor time`
    console.log(`  listed: ${String(count).padStart(3)}, first word after ${word.toFixed(0).padStart(5)} ms, ${costs}`)
  }
  // The limit is on the difference, not the ratio: 400 ms for one project and 1300 ms for fifty is
  // 900 ms more, and passes.
  if (all.word - one.word > MORE_MS) throw new Error(`the first word of ${many} projects comes too late`)
}

function started(count) {
  return inFolder(async (folder, compile) => {
    const alone = { VELLORAN_KELM_PIPE: '0', VELLORAN_KELM_DAEMON: '0' }
    const env = { ...process.env, ...alone, HOME: folder, XDG_DATA_HOME: folder }
    findingsOf(await compile(PROGRAM), [folder, String(count)], env)
    const { personAtWindow } = await import(await compile(`export * from './test/support/person-at-window.ts'`))
    const rounds = []
    // The newest stands on the first page, however many there are.
    const newest = `project${count - 1}`
    for (let round = 0; round < ROUNDS; round++) rounds.push(await start(folder, alone, personAtWindow, newest))
    // Each value has its own median, so the three may come from different rounds.
    const usual = what => median(rounds.map(round => round[what]))
    return { word: usual('word'), engines: usual('engines'), used: usual('used') }
  })
}

async function start(folder, env, personAtWindow, shown) {
  const [browser, bin, starts] = [join(folder, 'velloran', 'browser'), join(folder, 'bin'), join(folder, 'starts')]
  // Without its old profile the browser starts as new in each round; `force` lets the first round
  // pass, where there may be none.
  rmSync(browser, { recursive: true, force: true })
  mkdirSync(bin, { recursive: true })
  // Emptied each round, so that the starts of an earlier one are not counted again.
  writeFileSync(starts, '')
  // A script in place of the engine adds one line break to `starts` and then becomes the real
  // engine through `exec`, so no shell stays behind to be counted among the processes.
  writeFileSync(join(bin, 'kelm'), `#!/bin/sh\necho >> '${starts}'\nexec '${KELM}' "$@"\n`, { mode: 0o755 })
  const from = performance.now()
  const running = application(folder, { ...env, VELLORAN_KELM_DIR: bin, VELLORAN_LOCAL_UI: '1' })
  try {
    const person = await personAtWindow(join(folder, 'velloran'))
    await (await person.window('Velloran')).sees(shown)
    const word = performance.now() - from
    person.leave()
    // Each start has written a single character, so the length of the file is the number of
    // starts.
    const counted = () => readFileSync(starts, 'utf8').length
    // Reads the count, waits, and goes on until a whole wait brought no new start: 3, then 12,
    // then 12 again gives 12. The time to the first word was taken before, so this wait does not
    // add to it.
    let engines
    do {
      engines = counted()
      await wait(QUIET_MS)
    } while (counted() > engines)
    // The processor time is read before `finally` ends the application, while its processes can
    // still be asked.
    return { word, engines, used: processorMs(familyOf(running.pid)) }
  } finally {
    await end(running)
  }
}
