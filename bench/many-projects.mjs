// How soon the first window of a new browser profile has words when many projects are listed, beside one, and how many
// engine processes that starts. Nobody has touched the projects since they were listed.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { WebSocket } from 'ws'
import { findingsOf } from './support/findings.mjs'
import { HOUSE, inFolder, KELM } from './support/in-folder.mjs'
import { median } from './support/median.mjs'
import { familyOf, processorMs } from './support/used-by-processes.mjs'

const ROUNDS = 3
const MORE_MS = 1000
/** Once no engine was started for this long, all are taken up. */
const QUIET_MS = 5000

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
  const [one, all] = [await started(1), await started(many)]
  for (const [count, { word, engines, used }] of [
    [1, one],
    [many, all],
  ]) {
    const costs = `${engines} engine processes, ${(used / 1000).toFixed(1)} s of processor time`
    console.log(`  listed: ${String(count).padStart(3)}, first word after ${word.toFixed(0).padStart(5)} ms, ${costs}`)
  }
  if (all.word - one.word > MORE_MS) throw new Error(`the first word of ${many} projects comes too late`)
}

function started(count) {
  return inFolder(async (folder, compile) => {
    const env = {
      ...process.env,
      HOME: folder,
      XDG_DATA_HOME: folder,
      VELLORAN_KELM_PIPE: '0',
      VELLORAN_KELM_DAEMON: '0',
      VELLORAN_SERVICE_AUTOSTART: '0',
      VELLORAN_UNSEEN: '1',
      VELLORAN_LOCAL_UI: '1',
    }
    findingsOf(await compile(PROGRAM), [folder, String(count)], env)
    const rounds = []
    for (let round = 0; round < ROUNDS; round++) rounds.push(await start(folder, env))
    const usual = what => median(rounds.map(round => round[what]))
    return { word: usual('word'), engines: usual('engines'), used: usual('used') }
  })
}

async function start(folder, env) {
  const [browser, bin, starts] = [join(folder, 'velloran', 'browser'), join(folder, 'bin'), join(folder, 'starts')]
  rmSync(browser, { recursive: true, force: true })
  mkdirSync(bin, { recursive: true })
  writeFileSync(starts, '')
  writeFileSync(join(bin, 'kelm'), `#!/bin/sh\necho >> '${starts}'\nexec '${KELM}' "$@"\n`, { mode: 0o755 })
  const from = performance.now()
  const running = spawn(process.execPath, [join(HOUSE, 'bin', 'velloran.cjs')], {
    env: { ...env, VELLORAN_KELM_DIR: bin },
    stdio: 'ignore',
    detached: true,
  })
  try {
    await shows(join(browser, 'DevToolsActivePort'), /project\d/, running)
    const word = performance.now() - from
    const counted = () => readFileSync(starts, 'utf8').length
    let engines
    do {
      engines = counted()
      await wait(QUIET_MS)
    } while (counted() > engines)
    return { word, engines, used: processorMs(familyOf(running.pid)) }
  } finally {
    process.kill(-running.pid, 'SIGKILL')
    await wait(500)
  }
}

/** Waits until the window's page has such words. */
async function shows(portFile, words, running) {
  const look = async () => {
    const [port] = readFileSync(portFile, 'utf8').split('\n')
    const pages = await (await fetch(`http://127.0.0.1:${port}/json/list`)).json()
    const page = pages.find(({ type, url }) => type === 'page' && !url.startsWith('data:'))
    return page && words.test(await textOf(page.webSocketDebuggerUrl))
  }
  while (!(await look().catch(() => false))) {
    if (running.exitCode !== null) throw new Error('Velloran did not start')
    await wait(20)
  }
}

async function textOf(address) {
  const socket = new WebSocket(address)
  try {
    await once(socket, 'open')
    const params = { expression: 'document.body.innerText', returnByValue: true }
    socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }))
    const [answer] = await once(socket, 'message')
    return JSON.parse(answer).result.result.value
  } finally {
    socket.close()
  }
}
