// How soon `bin/quarn log` answers in a small project, the start of Node.js included.
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { inFolder, QUARN } from './support/in-folder.mjs'
import { usuallyTakes } from './support/timed.mjs'

const RUNS = 30
const FIRST_RUNS = 7
/**
 * This aim is just printed; a slower answer does not fail the run.
 */
const AIM_MS = 150

export default async function quarn() {
  await inFolder(async folder => {
    const project = join(folder, 'project')
    const own = { HOME: folder, XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder, XDG_RUNTIME_DIR: folder }
    const env = { ...process.env, ...own, VELLORAN_SERVICE_NO_LOGIN: '1' }
    // The settings given here win over the common ones. Output is thrown away, but a command that
    // fails still throws, so a broken run cannot pass as a quick one.
    const runWith = (own, args) =>
      execFileSync(process.execPath, args, { cwd: project, env: { ...env, ...own }, stdio: 'ignore' })
    const run = (...args) => runWith({}, args)
    mkdirSync(project)
    for (let n = 0; n < 20; n++) writeFileSync(join(project, `f${n}.txt`), `file ${n}\n`)
    run(QUARN, 'init')
    // The first one starts the engine daemon, which leaves after a while without work.
    run(QUARN, 'log')
    const ms = async (...args) => (await usuallyTakes(RUNS, () => run(...args))).toFixed(0)
    console.log(`median of ${RUNS}, beside ${await ms('-e', '0')} ms for Node.js alone:`)
    console.log(`  quarn log     ${await ms(QUARN, 'log')} ms (aim: under ${AIM_MS} ms)`)
    console.log(`  quarn status  ${await ms(QUARN, 'status')} ms`)
    // Each of these settings has engines of its own.
    const alone = n => ({ KELM_UNCHECKED_MAX: `${600 + n}`, VELLORAN_KELM_DAEMON_IDLE_MS: '30000' })
    // The number of the run goes into the settings, so that run 3 has 603 where run 4 has 604, and
    // no run finds the engine of another one already started.
    const first = await usuallyTakes(FIRST_RUNS, n => runWith(alone(n), [QUARN, 'log']))
    console.log(`  quarn log     ${first.toFixed(0)} ms, the first time after a while`)
    // The service starts after the measurements without it, which it would otherwise change.
    // `finally` stops it even when a command fails, so that it does not outlive the run.
    run(QUARN, 'service', 'start')
    try {
      console.log('with the background service:')
      for (const name of ['log', 'status', 'list']) console.log(`  quarn ${name.padEnd(7)} ${await ms(QUARN, name)} ms`)
    } finally {
      run(QUARN, 'service', 'stop')
    }
  })
}
