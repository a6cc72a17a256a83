// How fast a project of 50,000 saves is read, and how fast a view of 100 rules judges 1,000,000 paths.
import { withProgram } from './support/program-run.mjs'

/** The slowest page is told and not judged: it is the first in a new process, and shows how busy the machine is. */
const MOST_MS = {
  'the first page, remembered': 10,
  'a later page, median of 60': 50,
  '1,000,000 paths by 100 rules': 1000,
}

export default function history() {
  // `measure` gets a function that runs PROGRAM with one part's name and returns the times it
  // printed.
  return withProgram(PROGRAM, measure)
}

function measure(run) {
  // Has to come first, as it makes the project that both reading parts open. Its own list of times
  // is empty, and so nothing is kept of it.
  run('make')
  // The parts run from left to right, and the order matters: 'read' meets a project that has no
  // number index yet and builds it, and 'read again' finds it there in a new process. The labels
  // differ between the parts, since a label used twice would keep only the later time.
  const times = { ...run('read'), ...run('read again'), ...run('match') }
  for (const [what, ms] of Object.entries(times)) console.log(`  ${what.padEnd(44)} ${ms.toFixed(1).padStart(8)} ms`)
  // Written as "not at most" so that a missing time counts as slow: undefined <= 10 is false,
  // while undefined > 10 would be false as well and let it through. A label renamed in PROGRAM
  // must therefore be renamed in MOST_MS too.
  const slow = Object.keys(MOST_MS).filter(what => !(times[what] <= MOST_MS[what]))
  // Thrown after all the times have been printed, and it names each label that missed its limit.
  if (slow.length > 0) throw new Error(`slower than wanted: ${slow.join(', ')}`)
}

/**
 * The 100 rules are 1 + 60 + 20 + 10 + 9. Path 12,345 is Area1/part5/Folder246/file12345.txt, and
 * the run fails if the view keeps none or all, for then it would have measured no real choice.
 * Later pages start at 1 + (n * 7919) % 50,000, so at 1, 7920, 15,839 and so on, which scatters
 * them over the history. `timed` files each under 'page', which is deleted once their median and
 * slowest are taken. The save of b.txt must follow the reads, so that the index has exactly one
 * save to catch up with.
 */
const PROGRAM = `
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { makeSaves } from './bench/support/make-saves.mjs'
import { median } from './bench/support/median.mjs'
import { kelm } from './src/vault/engine/kelm.ts'
import { ensureNumberIndex } from './src/vault/history/number-index.ts'
import { getHistoryWindow, historyPage } from './src/vault/read-verbs.ts'
import { compileViewLines, inViewUnder } from './src/vault/rules/view-matcher.ts'
import { startVault } from './src/vault/start.ts'

const SAVES = 50_000
const [part, project] = process.argv.slice(2)
const times = {}
const timed = async (what, step) => {
  const start = performance.now()
  await step()
  return (times[what] = performance.now() - start)
}
const engine = async (...args) => {
  const run = await kelm(project, args, { offline: true })
  if (!run.ok) throw new Error(run.out)
}
const saveOne = async name => {
  writeFileSync(join(project, name), name)
  await engine('stage', name)
  await engine('--identity', 'Ann <ann@example.com>', 'commit', name)
}

startVault()
if (part === 'make') {
  await engine('repository', 'create', 'vellorans://vault.velloran.example/bench')
  await saveOne('a.txt')
  makeSaves(project, SAVES)
} else if (part === 'match') {
  const lines = ['**']
  for (let n = 0; n < 60; n++) lines.push('!/area' + n + '/part' + (n % 7) + '/')
  for (let n = 0; n < 20; n++) lines.push('/area' + n + '/part' + (n % 7) + '/cache' + n + '/')
  for (let n = 0; n < 10; n++) lines.push('*.tmp' + n)
  for (let n = 0; n < 9; n++) lines.push('/area' + n + '/**/gen*')
  const rules = compileViewLines(lines)
  const at = (n, every, many) => Math.floor(n / every) % many
  const made = Array.from(
    { length: 1_000_000 },
    (_, n) => ['Area' + at(n, 10_000, 80), 'part' + at(n, 1000, 7), 'Folder' + at(n, 50, 1000), 'file' + n + '.txt'].join('/'),
  )
  // Read from a text, as the paths of a diff or a walk are.
  const paths = JSON.parse(JSON.stringify(made))
  let kept = 0
  await timed('1,000,000 paths by 100 rules', () => {
    for (const path of paths) if (inViewUnder(rules, path)) kept++
  })
  if (kept === 0 || kept === paths.length) throw new Error('the view decides nothing')
} else {
  const firstPage = async () => {
    const { rows, tipNumber } = await getHistoryWindow(project, 'all', 500)
    if (rows.length !== 500 || tipNumber < SAVES) throw new Error('not the first page: ' + rows.length + ' of ' + tipNumber)
  }
  const again = part === 'read again'
  await timed(again ? 'the first page, in a new process' : 'the first page, never read before', firstPage)
  if (again) {
    await timed('the first page, remembered', firstPage)
    await wait(2100)
    await timed('the first page, 2 s later', firstPage)
    const pages = []
    for (let n = 0; n < 60; n++) {
      const from = 1 + ((n * 7919) % SAVES)
      pages.push(await timed('page', async () => {
        const { rows } = await historyPage(project, from, 500)
        if (rows[0].version !== from) throw new Error('not the page from ' + from)
      }))
    }
    delete times.page
    times['a later page, median of 60'] = median(pages)
    times['a later page, the slowest'] = Math.max(...pages)
    await saveOne('b.txt')
    await timed('the index, grown by one save', () => ensureNumberIndex(project))
  } else await timed('the index, from nothing', () => ensureNumberIndex(project))
}
console.log(JSON.stringify(times))
process.exit()
`
