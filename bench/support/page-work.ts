// What a page asks of large projects. Prints the longest time in which the process did nothing else, for each call, and how
// long it took for a piece of work that is always the same.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { keepMinted } from '../../src/vault/cloud/token-cache.ts'
import { detectConflict } from '../../src/vault/copy/clashes/merging/detect-conflict.ts'
import { resolveThree } from '../../src/vault/copy/clashes/three-way-view.ts'
import { restoreLastSaved } from '../../src/vault/copy/moves/restore-last-saved.ts'
import { restoreVersion } from '../../src/vault/copy/moves/restore-save.ts'
import { saveNow } from '../../src/vault/copy/saves/asked-saves.ts'
import { stagedChanges, stagePaths } from '../../src/vault/copy/saves/commit/staging-list.ts'
import { changeView } from '../../src/vault/copy/view/change-view.ts'
import { kelm } from '../../src/vault/engine/kelm.ts'
import { addFolder, registerProject } from '../../src/vault/folders/add-folder.ts'
import { readPosition } from '../../src/vault/history/position.ts'
import { changeProject } from '../../src/vault/projects/projects-file.ts'
import { diffBlocks, getHistory, projectStatus } from '../../src/vault/read-verbs.ts'
import { resumeProjects } from '../../src/vault/resume-projects.ts'
import { startVault } from '../../src/vault/start.ts'
import { setTags } from '../../src/vault/tags/put-tags.ts'
import { filterProjectTags } from '../../src/vault/tags/read-tags.ts'
import { refreshTags } from '../../src/vault/tags/refresh-tags.ts'
import { changeCopy, emptyCopy } from '../../src/vault/tags/tag-copy.ts'
import { expandTagTargets } from '../../src/vault/tags/tag-paths.ts'
import type { TagIO } from '../../src/vault/tags/tag-records.ts'
import { runtime, runtimeOf } from '../../src/vault/turns/runtime.ts'
import { startWatcher, stopWatcher } from '../../src/vault/watching/folder-watch.ts'

/**
 * The first word picks an entry of PARTS, the second is the project folder it works on; a process
 * runs one part and exits.
 */
const [part = '', project = ''] = process.argv.slice(2)
/**
 * Handed in through doPart before a part runs; the history part calls it.
 */
let makeSaves: (project: string, count: number) => void
/**
 * Filled by noted and printed by doPart; a name used twice would keep only the later figures.
 */
const stalls: Record<string, { ms: number; pieceMs: number }> = {}

/** Does the work and notes its longest stall, without the time for which other programs had the processor. */
async function noted<T>(what: string, work: () => Promise<T>): Promise<T> {
  let longest = 0
  // The clock and the wait for the processor are read together, so that each gap between beats can
  // be cleared of the time in which this process was ready to run but had no processor.
  let [at, waited] = [performance.now(), waitedForProcessor()]
  const beat = () => {
    const [now, waitedNow] = [performance.now(), waitedForProcessor()]
    // A gap of 120 ms, 30 of them spent waiting for the processor, counts as a stall of 90 ms.
    longest = Math.max(longest, now - at - (waitedNow - waited))
    ;[at, waited] = [now, waitedNow]
  }
  // A timer fires only when the event loop is free, so a beat that comes late shows how long
  // something held the loop.
  const beats = setInterval(beat, 1)
  try {
    return await work()
  } finally {
    // The work may end in a long synchronous stretch that no beat has measured; this pause and the
    // last beat close that gap before the interval is cleared.
    await wait(5)
    beat()
    clearInterval(beats)
    // The fixed piece is timed right after the call, so that the stall can be judged against the
    // speed of the machine at that moment.
    stalls[what] = { ms: longest, pieceMs: pieceOfWork() }
  }
}

/**
 * Must be odd: (15 - 1) / 2 = 7 is a whole index, while an even count would point between two
 * entries.
 */
const PIECES = 15

/** The median of some that each take about 10 ms on a machine that has nothing else to do. */
function pieceOfWork(): number {
  const all = Array.from({ length: PIECES }, onePiece).sort((a, b) => a - b)
  return all[(PIECES - 1) / 2]!
}

/**
 * The sort has real work to do, as the numbers are scattered and no two are equal: rows 0 to 3 get
 * 0, 7919, 15838 and 3746.
 */
function onePiece(): number {
  const [from, waited] = [performance.now(), waitedForProcessor()]
  const rows = Array.from({ length: 20_000 }, (_, n) => ({ path: `folder${n % 97}/${n}.txt`, at: (n * 7919) % 20_011 }))
  JSON.parse(JSON.stringify(rows)).sort((a: { at: number }, b: { at: number }) => a.at - b.at)
  return performance.now() - from - (waitedForProcessor() - waited)
}

/** In milliseconds; Linux alone tells. */
function waitedForProcessor(): number {
  // With 0 nothing is taken off, so elsewhere a stall includes the time that other programs took.
  if (process.platform !== 'linux') return 0
  // The second field counts the nanoseconds spent ready to run but waiting for a processor.
  return Number(readFileSync('/proc/self/schedstat', 'latin1').split(' ')[1]) / 1e6
}

/**
 * Throws with the engine's output when a command fails, so that a broken preparation is not
 * measured. The limit of ten minutes leaves room for staging 120,000 files at once.
 */
async function engine(...args: string[]): Promise<void> {
  const run = await kelm(project, args, { offline: true, timeoutMs: 600_000 })
  if (!run.ok) throw new Error(run.out)
}

/**
 * Answers the names relative to the folder: file 1234 is area34/folder234/1234.txt. Where String
 * is passed as textOf, each file holds its own number.
 */
function write(files: number, textOf: (n: number) => string, folder = project): string[] {
  const names = Array.from({ length: files }, (_, n) => `area${n % 100}/folder${n % 1000}/${n}.txt`)
  for (const [n, name] of names.entries()) {
    // The folders repeat after 1000 files, since n % 1000 settles n % 100 too; the first 1000
    // therefore make all that later files need.
    if (n < 1000) mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), textOf(n))
  }
  return names
}

async function save(message: string, by = 'Ann'): Promise<void> {
  await engine('stage', '.', '--scan')
  await engine('--identity', by, 'commit', message)
}

/**
 * For calls that answer with ok instead of throwing: unchecked, a refused call would be noted as a
 * very fast one.
 */
function needs(what: { ok: boolean }): void {
  if (!what.ok) throw new Error(`not done: ${JSON.stringify(what).slice(0, 500)}`)
}

/** Merges a branch with other texts in the same files, which the person then goes on seeing. */
async function clash(textOf: (side: string, n: number) => string, files: number): Promise<number> {
  // The order makes the clash: the branch is created after the first save, and then each side
  // saves its own texts in the same files before the merge.
  write(files, n => textOf('first', n))
  await save('first')
  await engine('branch', 'create', 'other')
  write(files, n => textOf('main', n))
  await save('main', 'Bob')
  await engine('branch', 'switch', 'other')
  write(files, n => textOf('other', n))
  await save('other')
  await engine('branch', 'switch', 'main')
  // Called directly and not through engine, which would throw if the merge reported its clashes as
  // a failure. Whether they came about is checked on what detectConflict finds.
  await kelm(project, ['--identity', 'Ann', 'branch', 'merge', 'other', '--message', 'both'], {
    offline: true,
    timeoutMs: 600_000,
  })
  const found = await noted(`${files} clashes kept side by side`, () => detectConflict(project, runtimeOf(project)))
  needs(await noted(`a sync with ${files} versions shown`, () => kelm(project, ['sync'], { offline: true })))
  // Every file written must be found as a clash, or the times noted would belong to less work than
  // their names say.
  if (found.found !== 'kept' || found.paths.length !== files) throw new Error(JSON.stringify(found).slice(0, 500))
  return files
}

/** A text of 4 MB in which each side changed its own lines and a few of the same. */
function largeText(side: string): string {
  const lines = Array.from({ length: 80_000 }, (_, n) => `line ${n} of a text that people write in, and go on with`)
  for (let n = side === 'main' ? 3 : 7; side !== 'first' && n < lines.length; n += 400) lines[n] = `${side} ${n}`
  if (side !== 'first') lines[100] = side
  return `${lines.join('\n')}\n`
}

/**
 * A part prepares its files outside noted, so that the preparation does not count. It can rely on
 * doPart having created the repository and registered the project.
 */
const PARTS: Record<string, () => Promise<void>> = {
  async projects() {
    for (let n = 0; n < 50; n++) {
      const folder = join(dirname(project), `project${n}`)
      write(2000, String, folder)
      needs(await addFolder(folder, { awaitImport: true }))
      // Without its watcher and its runtime entry, each project has to be taken up anew by
      // resumeProjects below.
      stopWatcher(folder)
      runtime.delete(folder)
    }
    await noted('50 projects with 100,000 files taken up', async () => {
      await resumeProjects()
      // The beats go on for five seconds after the call has answered, so that stalls from work it
      // left running are counted too.
      await wait(5000)
    })
  },

  async history() {
    write(1, () => 'a')
    await save('first')
    // The count includes the first save, so the history is 20,000 rows long, as checked below.
    makeSaves(project, 20_000)
    const rows = await noted('20,000 rows of history', () => getHistory(project))
    if (rows.length !== 20_000) throw new Error(`${rows.length} rows`)
  },

  async tokens() {
    const entry = { jwt: 'x'.repeat(900), expiresAt: Date.now() + 3_600_000 }
    // Each call has an id of its own, its number as 32 hex digits: 10 becomes 31 zeros and an a.
    const keep = async (_: unknown, n: number) => keepMinted(n.toString(16).padStart(32, '0'), entry, 'ann')
    await noted('the tokens of 50 projects', () => Promise.all(Array.from({ length: 50 }, keep)))
  },

  async tags() {
    const names = write(50_000, String)
    await save('first')
    const ids = new Map(names.map((name, n) => [name, n.toString(16).padStart(32, '0')]))
    // Stands in for the cloud with answers from memory, so that no network time is noted; 304 says
    // that the copy at hand is still current.
    const io: TagIO = {
      root: project,
      fetchCopy: async () => ({ status: 304 }),
      postTagCalls: async calls =>
        calls.map(({ paths }) => ({ ok: true, changed: paths.length, items: [], missing: [] })),
      fileIds: async paths => new Map(paths.flatMap(path => (ids.has(path) ? [[path, ids.get(path)!]] : []))),
      revision: async () => 'a',
    }
    // File 7 gets word7 and status:1. Of 50,000 files 1,250 carry word7, the word that the filter
    // below asks for.
    const files = names.map((path, n) => ({ id: ids.get(path)!, path, tags: [`word${n % 40}`, `status:${n % 3}`] }))
    changeProject(project, record => (record.vaultAt = Date.now()))
    // The time of fetching lies 1e9 ms, more than 11 days, ahead, so the copy does not grow old
    // while the part runs.
    changeCopy(project, () => ({ ...emptyCopy(), version: 1, fetchedAt: Date.now() + 1e9, files }))
    await noted('the places of 50,000 tagged files', () => refreshTags(io))
    await noted('a tag set among 50,000', () => setTags(io, [names[7]!], ['new'], []))
    needs(await noted('a filter among 50,000', () => filterProjectTags(project, { all: ['word7'] })))
  },

  async restore() {
    const names = write(5000, () => 'saved')
    await save('first')
    write(5000, n => `edited ${n}`)
    needs(await noted('5,000 edited files restored', () => restoreLastSaved(project, names)))
  },

  async clashes() {
    await clash((side, n) => `${side} ${n}\n`, 1001)
  },

  async large() {
    // File 0 holds the large text and the other 150 short ones; it is also the file viewed three
    // ways below.
    await clash((side, n) => (n === 0 ? largeText(side) : `${side} ${n}\n`), 151)
    needs(await noted('a text of 4 MB viewed three ways', () => resolveThree(project, 'area0/folder0/0.txt')))
  },

  async unpacked() {
    write(1, () => 'a')
    await save('first')
    startWatcher({ path: project, autoVersion: true })
    await noted('30,000 files unpacked into a watched folder', async () => {
      // Another process writes the files, as synchronous writes here would hold up the loop and
      // count as stalls. Its first 300 steps each make a folder, and every folder ends up with 100
      // files.
      const text = `for (let n = 0; n < 30000; n++) {
        const folder = process.argv[1] + '/unpacked' + n % 300
        if (n < 300) require('node:fs').mkdirSync(folder)
        require('node:fs').writeFileSync(folder + '/' + n, 'a')
      }`
      await once(spawn(process.execPath, ['-e', text, project], { stdio: 'inherit' }), 'exit')
      // Catches what the watcher still does after the last file is written.
      await wait(3000)
    })
  },

  async saved() {
    write(2000, String)
    needs(await noted('2,000 files saved', () => saveNow(project, 'first')))
  },

  async changed() {
    const names = write(20_000, String)
    await save('first')
    const first = (await readPosition(project))!.revision
    write(20_000, n => `edited ${n}`)
    // The order counts: the status is told while nothing is staged, the listing needs the staging
    // before it, and the taking back comes last because it undoes the edits that the others read.
    needs(await noted('20,000 changed files told', () => projectStatus(project)))
    needs(await noted('20,000 changed files staged', () => stagePaths(project, ['*'])))
    needs(await noted('20,000 changed files, staged or not', () => stagedChanges(project)))
    needs(await noted('the change blocks of one among 20,000', () => diffBlocks(project, [names[7]!])))
    const { paths } = await noted('a pattern among 20,000 files', async () => expandTagTargets(project, ['**/*.txt']))
    if (paths.length !== names.length) throw new Error(`${paths.length} files match`)
    needs(await noted('20,000 edited files taken back to a save', () => restoreVersion(project, first)))
  },

  async widened() {
    write(120_000, String)
    await save('first')
    // What leaves the view stays on disk, and is compared when it comes in again.
    needs(await changeView(project, ['**', '!/area1/']))
    // Area1 holds every hundredth file, so 1,200 of the 120,000 come back into view.
    needs(await noted('a view of 120,000 files widened', () => changeView(project, [], { yes: true })))
  },
}

/**
 * The repository is made before the folder is registered, and both before the part runs. The
 * findings are printed last and on one line, since findingsOf parses the last line as JSON.
 */
export async function doPart(savesMaker: typeof makeSaves): Promise<void> {
  makeSaves = savesMaker
  process.env.VELLORAN_SAVE_AS = 'Ann'
  startVault()
  await engine('repository', 'create', 'vellorans://vault.velloran.example/bench')
  registerProject(project, 'project')
  await PARTS[part]!()
  console.log(JSON.stringify(stalls))
  // Watchers or timers that a part left running could otherwise keep the process alive.
  process.exit()
}
