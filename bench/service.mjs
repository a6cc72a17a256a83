// What the background service costs: how soon short commands answer beside it, and how little it does while nothing happens.
import { execFileSync } from 'node:child_process'
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { QUARN } from './support/in-folder.mjs'
import { median } from './support/median.mjs'
import { withCloud } from './support/people.mjs'
import { timed } from './support/timed.mjs'
import { familyOf, processorMs } from './support/used-by-processes.mjs'

const RUNS = 20
const PROJECTS = 50
/** After its start Node.js goes on compiling and collecting for some three minutes. */
const SETTLE_MS = 180_000
const IDLE_MS = 120_000

export default async function service() {
  await withCloud(async cloud => {
    const { folder } = cloud
    const env = {
      ...process.env,
      ...cloud.addresses,
      ...{ HOME: folder, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: folder },
      ...{ VELLORAN_TOKEN: cloud.command('account', 'Ann', 'ann@example.com').trim(), VELLORAN_SERVICE_NO_LOGIN: '1' },
    }
    // Blocks until the command has ended, throws if it fails, and answers what it printed.
    const run = (cwd, ...args) => execFileSync(process.execPath, args, { cwd, env, encoding: 'utf8', stdio: 'pipe' })
    try {
      // Must come first: it makes the project `small` and starts the service, and `idleCost` needs
      // both.
      shortCommands(folder, run)
      await idleCost(folder, run)
    } finally {
      // Runs after a failure too, since the service is a process of its own and would outlive this
      // one.
      run(folder, QUARN, 'service', 'stop')
    }
  })
}

function shortCommands(folder, run) {
  const small = makeProject(folder, run, 'small', 20)
  const large = makeProject(folder, run, 'large', 2000)
  run(folder, QUARN, 'service', 'start')
  let saves = 0
  const works = {
    node: () => run(small, '-e', '0'),
    status: () => run(small, QUARN, 'status'),
    log: () => run(small, QUARN, 'log'),
    list: () => run(small, QUARN, 'list'),
    diff: () => run(small, QUARN, 'diff'),
    commit() {
      // Written before the clock starts. The counter makes each text new, so that there is
      // something to commit every time.
      writeFileSync(join(large, 'f7.txt'), `save ${++saves}\n`)
      return timed(() => run(large, QUARN, 'commit', '-m', 'one'))
    },
  }
  const times = inTurns(works)
  console.log(`median of ${RUNS}, beside ${times.node.toFixed(0)} ms for Node.js alone:`)
  for (const name of ['status', 'log', 'list', 'diff']) {
    // The time of Node.js alone is taken off: 65 ms beside 40 ms print as 25 ms more.
    console.log(`  quarn ${name.padEnd(7)} ${(times[name] - times.node).toFixed(0)} ms more (aim: at most 30 ms)`)
  }
  const ratio = (times.commit / times.node).toFixed(1)
  console.log(`  quarn commit, one file of 2,000: ${ratio} times Node.js alone (aim: at most 4)`)
}

/** Takes turns, each time in another order: whatever else the machine does then meets all alike. */
function inTurns(works) {
  const times = Object.fromEntries(Object.keys(works).map(name => [name, []]))
  for (let n = 0; n < RUNS; n++) {
    for (const [name, work] of shuffled(Object.entries(works))) {
      let own
      // A work that times itself answers a number, and that number counts; `run` answers text, and
      // then the whole time counts. This keeps the writing of the file out of the time for a
      // commit.
      const all = timed(() => (own = work()))
      times[name].push(typeof own === 'number' ? own : all)
    }
  }
  return Object.fromEntries(Object.entries(times).map(([name, all]) => [name, median(all)]))
}

function shuffled(list) {
  // Each entry gets one random place before the sorting, so that the comparisons agree with each
  // other; `list` itself keeps its order.
  const places = list.map(one => ({ one, at: Math.random() }))
  return places.sort((a, b) => a.at - b.at).map(({ one }) => one)
}

function makeProject(folder, run, name, files) {
  const project = join(folder, name)
  mkdirSync(project)
  for (let n = 0; n < files; n++) writeFileSync(join(project, `f${n}.txt`), `file ${n}\n`)
  run(project, QUARN, 'init')
  return project
}

async function idleCost(folder, run) {
  // `memoryOf` reads `smaps_rollup` under `/proc`, which Linux provides.
  if (process.platform !== 'linux') return console.log('  the idle cost is measured on Linux only')
  run(folder, QUARN, 'push', 'small')
  copyProject(folder, join(folder, 'small'))
  const { pid } = JSON.parse(run(folder, QUARN, 'service', 'status', '--json')).status
  const heard = () => {
    const { projects } = JSON.parse(run(folder, QUARN, 'service', 'status', '--json')).status
    return projects.filter(({ open }) => open).length
  }
  // The service is already running when `copyProject` rewrites the list, so it is asked every two
  // seconds until it has all 50 projects open.
  while (heard() < PROJECTS) await wait(2000)
  const used = () => processorMs(familyOf(pid))
  await wait(SETTLE_MS)
  const before = used()
  await wait(IDLE_MS)
  // 240 ms of work within the 120,000 ms would be 0.2 %. The service is not asked for its status
  // in between, as answering would count as work.
  const share = (100 * (used() - before)) / IDLE_MS
  const memory = familyOf(pid).reduce((sum, one) => sum + memoryOf(one), 0)
  console.log(`idle, with ${PROJECTS} projects in the cloud:`)
  console.log(`  ${share.toFixed(2)} % of a core (aim: under 0.2 %), ${memory.toFixed(0)} MB (aim: under 150 MB)`)
}

/** Many copies of one published project: the service hears each for itself. */
function copyProject(folder, project) {
  const file = join(folder, 'velloran', 'vault', 'projects.json')
  const listed = JSON.parse(readFileSync(file, 'utf8'))
  const record = listed.projects.find(({ path }) => path === project)
  // Only the published project stays in the list, so `large` drops out, and with the 49 copies
  // there are exactly `PROJECTS` entries.
  listed.projects = [record]
  for (let n = 1; n < PROJECTS; n++) {
    cpSync(project, `${project}-${n}`, { recursive: true })
    listed.projects.push({ ...record, path: `${project}-${n}`, name: `small-${n}` })
  }
  writeFileSync(file, JSON.stringify(listed))
}

/** In MB; what processes share is counted once. */
function memoryOf(pid) {
  // `Pss` gives each process its part of a shared page: one that two processes use counts half in
  // each, so the parts can be added up. The figure is in kB, and 51,200 of them make 50 MB.
  return Number(/^Pss: +(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))[1]) / 1024
}
