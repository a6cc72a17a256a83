// What it costs to watch a project of 50,000 files of which 40,000 lie in folders that are skipped.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { inFolder } from './support/in-folder.mjs'

/**
 * 100 files in each of 100 + 400 folders make the 50,000, with 40,000 skipped. The printed line
 * spells these totals out, so it has to change with the constants.
 */
const FILES_PER_FOLDER = 100
const OWN_FOLDERS = 100
const SKIPPED_FOLDERS = 400

export default async function watching() {
  await inFolder(async (folder, compile) => {
    // The watch itself does not keep a process alive.
    const alive = setInterval(() => {}, 1000)
    try {
      const project = join(folder, 'project')
      fill(join(project, 'src'), OWN_FOLDERS)
      fill(join(project, 'node_modules'), SKIPPED_FOLDERS)
      const program = await compile(`export { watchTree } from './src/vault/watching/watch-tree.ts'`)
      const { watchTree } = await import(pathToFileURL(program))

      // Read after the import, so that loading the code does not count as a cost of the watch.
      const before = { watches: inotifyWatches(), memory: process.memoryUsage().rss }
      const startedAt = performance.now()
      // The watch gets an arrow that looks this variable up at each change, so the listener can be
      // exchanged later.
      let heard = () => {}
      const watch = watchTree(
        project,
        name => name === 'node_modules',
        path => heard(path),
      )
      await settled()
      // On Linux this includes the 100 ms or so in which settled sees the number stay the same, so
      // it is an upper bound.
      const took = performance.now() - startedAt
      const watches = inotifyWatches() - before.watches
      const memory = (process.memoryUsage().rss - before.memory) / 1024 ** 2

      const changed = join(project, 'src', 'd7', 'f7')
      const latency = await new Promise(done => {
        const writtenAt = performance.now()
        heard = () => done(performance.now() - writtenAt)
        writeFileSync(changed, 'changed')
      })
      watch.close()

      // One watch for each own folder, and one each for the project and src: 102.
      const folders = OWN_FOLDERS + 2
      console.log(`watching 50,000 files, 40,000 of them skipped: ${watches} system watches for ${folders} folders`)
      console.log(
        `  ready within ${Math.round(took)} ms, ${Math.round(memory)} MB; a change is heard after ${latency.toFixed(1)} ms`,
      )
      if (process.platform === 'linux' && watches > folders) throw new Error('skipped folders cost watches')
    } finally {
      clearInterval(alive)
    }
  })
}

function fill(folder, folders) {
  for (let d = 0; d < folders; d++) {
    mkdirSync(join(folder, `d${d}`), { recursive: true })
    for (let f = 0; f < FILES_PER_FOLDER; f++) writeFileSync(join(folder, `d${d}`, `f${f}`), '')
  }
}

/** Waits until the number of watches has stayed the same for a while. */
async function settled() {
  // Five readings in a row must equal the one before and lie above zero. After 40 and 102, five
  // more of 102 end the wait; any change starts the count again.
  for (let last = -1, same = 0; same < 5; ) {
    await new Promise(done => setTimeout(done, 20))
    const now = inotifyWatches()
    same = now === last && now > 0 ? same + 1 : 0
    last = now
    // Elsewhere the number stays 0 and the loop would not end, so a single pause has to do.
    if (process.platform !== 'linux') return
  }
}

function inotifyWatches() {
  if (process.platform !== 'linux') return 0
  // The fdinfo of an inotify descriptor has one line beginning with inotify for each watch; other
  // descriptors add 0.
  const of = fd => {
    try {
      return readFileSync(`/proc/self/fdinfo/${fd}`, 'utf8').match(/^inotify/gm)?.length ?? 0
    } catch {
      // A descriptor can be closed by now, such as the one through which the folder was listed.
      return 0
    }
  }
  return readdirSync('/proc/self/fdinfo').reduce((sum, fd) => sum + of(fd), 0)
}
