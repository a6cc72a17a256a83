// How fast 50,000 tagged files are asked for, and what their tags cost a page of history.
import { median } from './support/median.mjs'
import { withProgram } from './support/program-run.mjs'

/**
 * The most that the median of each kind of question in the ask part may take.
 */
const MOST_MS = 20
/** How much longer a page of history may take with the tags of its saves. */
const MOST_MORE = 0.1
/** A new process is started this often, with tags and without in turn. */
const STARTS = 9

/**
 * The parts run in separate processes on one project folder, so they share what is on disk and
 * nothing in memory.
 */
export default function tags() {
  return withProgram(PROGRAM, measure)
}

function measure(run) {
  // Must come first: it creates the repository, the 5,000 saves and the tags that the later parts
  // read. Its empty answer is not needed.
  run('make')
  const times = run('ask')
  for (const [what, ms] of Object.entries(times)) console.log(`  ${what.padEnd(44)} ${ms.toFixed(2).padStart(8)} ms`)
  // A median of exactly 20 ms still passes; a slower one is kept by its name for the error at the
  // end.
  const slow = Object.keys(times).filter(what => !(times[what] <= MOST_MS))

  // Each start gives two figures: first is the page read before the process has read any other,
  // page the median of 40 later ones.
  const pages = { with: [], without: [] }
  const first = { with: [], without: [] }
  for (let start = 0; start < STARTS; start++) {
    // Taking turns within a round lets a machine that grows slower or faster during the run affect
    // both kinds alike.
    for (const how of ['without', 'with']) {
      const read = run(how)
      first[how].push(read.first)
      pages[how].push(read.page)
    }
  }
  // Prints every comparison as it goes and keeps only those over the limit.
  const more = [
    ['a page of history', pages],
    ['the first page in a new process', first],
  ].filter(([what, times]) => {
    const [plain, tagged] = [median(times.without), median(times.with)]
    // Medians of 50 ms without tags and 54 with them give 0.08, printed as 8 % more and allowed;
    // 60 would give 0.2 and fail. A negative share, where tags were quicker, passes too.
    const share = tagged / plain - 1
    console.log(
      `  ${what.padEnd(44)} ${plain.toFixed(2).padStart(8)} ms, with tags ${tagged.toFixed(2)} ms (${(share * 100).toFixed(0)} % more)`,
    )
    return share > MOST_MORE
  })
  // Thrown only after all figures are printed, so that a failed run still shows how far off each
  // one is.
  if (slow.length + more.length > 0) {
    throw new Error(`slower than wanted: ${[...slow, ...more.map(([what]) => what)].join(', ')}`)
  }
}

/**
 * The answers are checked against the tags that make writes, so numbers must change together. The
 * 45 counts are 40 words, 3 statuses, reviewed and ours. The filter by parent finds 500 files
 * because area8 holds every hundredth file and all of these have numbers divisible by 4, which
 * alone are tagged reviewed. The part without tags moves their folder away and puts it back for
 * the next start. Later pages begin at 4999, 4899 and so on down to 1099, which still leaves a
 * full page of 500.
 */
const PROGRAM = `
import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { makeSaves } from './bench/support/make-saves.mjs'
import { usuallyTakes } from './bench/support/timed.mjs'
import { kelm } from './src/vault/engine/kelm.ts'
import { registerProject } from './src/vault/folders/add-folder.ts'
import { historyPage } from './src/vault/read-verbs.ts'
import { changeProject } from './src/vault/projects/projects-file.ts'
import { startVault } from './src/vault/start.ts'
import { filterProjectTags, pathTags, projectTagCounts } from './src/vault/tags/read-tags.ts'
import { changeCopy, emptyCopy } from './src/vault/tags/tag-copy.ts'

const FILES = 50_000
const SAVES = 5000
const PAGE = 500
const [part, project] = process.argv.slice(2)
const sidecar = join(project, '.quarn', 'velloran-tags')
const fileOf = n => 'area' + (n % 100) + '/folder' + (n % 1000) + '/file' + n + '.txt'
const timed = async step => {
  const start = performance.now()
  await step()
  return performance.now() - start
}
const middle = step => usuallyTakes(40, step)
const engine = async (...args) => {
  const run = await kelm(project, args, { offline: true })
  if (!run.ok) throw new Error(run.out)
}

startVault()
if (part === 'make') {
  await engine('repository', 'create', 'vellorans://vault.velloran.example/bench')
  writeFileSync(join(project, 'a.txt'), 'a')
  await engine('stage', 'a.txt')
  await engine('--identity', 'Ann <ann@example.com>', 'commit', 'first')
  registerProject(project, 'project')
  changeProject(project, record => (record.vaultAt = Date.now()))
  const saves = []
  let newest = ''
  makeSaves(project, SAVES, (save, n) => {
    if (n % 2) saves.push({ save, tags: ['tested', 'build:' + (n % 5)] })
    newest = save
  })
  const idOf = n => n.toString(16).padStart(32, '0')
  const files = Array.from({ length: FILES }, (_, n) => ({
    id: idOf(n),
    path: fileOf(n),
    tags: ['word' + (n % 40), 'status:' + (n % 3)],
    ...(n % 4 === 0 && { parented: [{ parents: ['ai', 'codex'], tags: ['reviewed'], expires: Date.now() + 1e9 + n }] }),
  }))
  const folders = Array.from({ length: 100 }, (_, n) => ({ path: 'area' + n, tags: ['ours'] }))
  for (const { path } of folders) mkdirSync(join(project, path))
  const local = Object.fromEntries(files.map(({ id, path }) => [id, path]))
  const here = { revision: newest, version: 1, local }
  const colours = { tag: { tested: '#22c55e' }, parent: {} }
  changeCopy(project, () => ({ ...emptyCopy(), version: 1, fetchedAt: Date.now(), files, folders, saves, colours, here }))
  console.log('{}')
} else if (part === 'ask') {
  const needs = (answer, wanted) => {
    if (!answer.ok || !wanted) throw new Error('not what was asked for: ' + JSON.stringify(answer).slice(0, 300))
  }
  const filter = async n => {
    const found = await filterProjectTags(project, { all: ['word' + (n % 40)], none: ['status:1'] })
    needs(found, found.answer?.files.length > 500)
  }
  await filter(0)
  const times = {}
  times['a filter'] = await middle(filter)
  times['a filter by parent and word'] = await middle(async () => {
    const found = await filterProjectTags(project, { parents: ['codex'], all: ['reviewed'], prefix: 'area8' })
    needs(found, found.answer?.files.length === 500)
  })
  times['the counts'] = await middle(async () => {
    const counts = await projectTagCounts(project)
    needs(counts, counts.tags?.length === 45)
  })
  times['the tags of one path'] = await middle(async n => {
    const tags = await pathTags(project, fileOf(n * 1001))
    needs(tags, tags.kind === 'file')
  })
  console.log(JSON.stringify(times))
} else {
  if (part === 'without') renameSync(sidecar, sidecar + '-away')
  const tagged = async from => {
    const { rows } = await historyPage(project, from, PAGE)
    if (rows.length !== PAGE || !rows.some(({ tags }) => tags) !== (part === 'without')) throw new Error('not the page')
  }
  const first = await timed(() => tagged(SAVES))
  // Each page is another one: a remembered one takes no time at all.
  const page = await middle(n => tagged(SAVES - 1 - n * 100))
  if (part === 'without') renameSync(sidecar + '-away', sidecar)
  console.log(JSON.stringify({ first, page }))
}
process.exit()
`
