// What a small engine read costs through a resident engine and through the pipe, beside the engine's own answer.
import { execFileSync, spawn } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { findingsOf } from './support/findings.mjs'
import { inFolder, KELM } from './support/in-folder.mjs'
import { median } from './support/median.mjs'

/**
 * RUNS and WARM_UPS are also pasted into READING as one sum, so both loops make 350 reads and
 * usual() keeps the last 300. A loop that made fewer would lose measured reads and not warm-ups.
 */
const RUNS = 300
const WARM_UPS = 50
const MOST_LOCKED_MS = 20

export default async function driver() {
  await inFolder(async (folder, compile) => {
    // Home and data folders point into the temporary folder, which keeps the person's own settings
    // out of the figures. The process id in the pipe's name keeps two benchmarks that run at once
    // from meeting on one pipe.
    const env = {
      ...process.env,
      HOME: folder,
      XDG_DATA_HOME: folder,
      XDG_RUNTIME_DIR: folder,
      VELLORAN_KELM_DIR: dirname(KELM),
      VELLORAN_KELM_PIPE_NAME: `bench-${process.pid}`,
      VELLORAN_KELM_DAEMON: '0',
    }
    // The server and the resident read get this switch as '1', while the reads over the pipe set
    // it to '0', so that they cannot answer from an engine of their own.
    const asServer = { ...env, VELLORAN_KELM_RESIDENT: '1' }
    // Declared outside the try so that `finally` can reach it. It is still undefined when the
    // set-up or the first two measurements fail, hence the `?.` there.
    let server
    try {
      const project = smallProject(folder, env)
      const program = await compile(READING)
      const own = usual(await engineAlone(project, env))
      // Measured before the server starts, so that no second engine is at work beside it.
      const resident = usual(findingsOf(program, ['read', project], { ...asServer, VELLORAN_KELM_PIPE: '0' }))
      server = spawn(process.execPath, [program, 'serve'], { env: asServer, stdio: ['ignore', 'pipe', 'inherit'] })
      // The server prints its first line after startResidentPipe has resolved. A read sent before
      // that could find no pipe to talk to.
      await new Promise(serving => server.stdout.once('data', serving))
      const overPipe = () => usual(findingsOf(program, ['read', project], { ...env, VELLORAN_KELM_RESIDENT: '0' }))
      const pipe = overPipe()
      const links = [{ path: 'library', project: 'ab'.repeat(16) }]
      // Written after the first round over the pipe and before the second, so `pipe` and `locked`
      // differ by this one file in the same project.
      writeFileSync(join(project, '.quarn', 'velloran-locked'), JSON.stringify(links))
      const locked = overPipe()

      console.log(`a small status, median of ${RUNS} (aim: at most 3 ms more for each step):`)
      // Each of the next two lines tells what its step adds to the one before. With 5, 6.5 and 8
      // ms, the resident and the pipe each show 1.50 ms more.
      console.log(`  the engine's own answer  ${own.toFixed(2)} ms`)
      console.log(`  through a resident       ${resident.toFixed(2)} ms, ${(resident - own).toFixed(2)} ms more`)
      console.log(`  through the pipe         ${pipe.toFixed(2)} ms, ${(pipe - resident).toFixed(2)} ms more`)
      console.log(`  with a locked link       ${locked.toFixed(2)} ms (aim: under ${MOST_LOCKED_MS} ms)`)
      // This limit alone fails the run. The 3 ms for a step are an aim that is printed.
      if (locked > MOST_LOCKED_MS) throw new Error('a read in a copy with a locked link is slower than wanted')
    } finally {
      server?.kill()
    }
  })
}

function smallProject(folder, env) {
  const project = join(folder, 'project')
  mkdirSync(project)
  for (let n = 0; n < 20; n++) writeFileSync(join(project, `f${n}.txt`), `file ${n}\n`)
  // execFileSync throws when the engine ends with an error, so a project that is half made is
  // never measured.
  const kelm = (...args) => execFileSync(KELM, ['--offline', '--non-interactive', ...args], { cwd: project, env })
  kelm('repository', 'create', 'vellorans://vault.velloran.example/bench')
  kelm('stage', '.', '--scan')
  kelm('commit', 'first')
  return project
}

/** The same read asked of an engine that stays, with nothing in between. */
async function engineAlone(project, env) {
  const engine = spawn(KELM, ['--json', '-P', 'service', 'run', '--stdio'], { env, stdio: ['pipe', 'pipe', 'inherit'] })
  const argv = ['--repository', project, '--offline', '--non-interactive', '--json', 'status']
  const request = `${JSON.stringify({ argv, cwd: project })}\n`
  // One listener serves all the requests and calls whatever `done` holds at the time. The empty
  // function stands in for it until the first request, in case a matching line comes earlier.
  let done = () => {}
  createInterface({ input: engine.stdout }).on('line', line => line.includes('"kelmStdioDone"') && done())
  const times = []
  for (let n = 0; n < WARM_UPS + RUNS; n++) {
    const start = performance.now()
    await new Promise(answered => {
      // Set before the request is written, so the answer cannot arrive while `done` still belongs
      // to the request before. The next request waits for this one, and so no two answers overlap.
      done = answered
      engine.stdin.write(request)
    })
    times.push(performance.now() - start)
  }
  engine.kill()
  return times
}

/**
 * With 'serve' the timer keeps the process alive until it is killed. In the other role it reads
 * one status after another, throws at the first that fails, and prints the raw times, from which
 * usual() takes the warm-ups.
 */
const READING = `
  import { startVault } from './src/vault/start.ts'
  import { kelm } from './src/vault/engine/kelm.ts'
  import { startResidentPipe } from './src/vault/engine/residents/pipe-server.ts'
  const [role, project] = process.argv.slice(2)
  startVault()
  if (role === 'serve') {
    console.log(await startResidentPipe())
    setInterval(() => {}, 60_000)
  } else {
    const times = []
    for (let n = 0; n < ${WARM_UPS + RUNS}; n++) {
      const start = performance.now()
      const run = await kelm(project, ['--json', 'status'], { offline: true })
      times.push(performance.now() - start)
      if (!run.ok) throw new Error(run.out)
    }
    console.log(JSON.stringify(times))
    process.exit()
  }`

function usual(times) {
  // The first reads carry the start of the engine and cold caches, which a median over the whole
  // list would partly take in.
  return median(times.slice(WARM_UPS))
}
