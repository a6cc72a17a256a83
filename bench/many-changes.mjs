// What many changed files at once cost a person: a folder taken back, and a push that meets as many clashes.
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'

const HOUSE = resolve(dirname(fileURLToPath(import.meta.url)), '..')
const [QUARN, CLOUD] = ['quarn', 'cloud'].map(name => join(HOUSE, 'bin', name))
const RESTORED = 200
const CLASHES = 150
const MOST_MS = { restored: 1000, clashes: 3000 }

export default async function manyChanges() {
  const folder = mkdtempSync(join(tmpdir(), 'velloran-bench-'))
  const cloud = spawn(process.execPath, [CLOUD, '--data', join(folder, 'cloud'), '--env', join(folder, 'env')], {
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  try {
    const addresses = await addressesIn(join(folder, 'env'))
    const [ann, bob] = ['Ann', 'Bob'].map(name => personOf(folder, name, addresses))
    write(ann, RESTORED, n => `the first text of file ${n}\n`)
    ann.quarn('init', 'plans')
    ann.quarn('push', 'plans')
    const [{ repoId: id }] = JSON.parse(ann.quarn('list', '--json')).projects
    execFileSync(process.execPath, [CLOUD, 'share', id, 'bob@example.com', 'write', '--data', join(folder, 'cloud')])
    bob.quarn('clone', 'plans', '--into', '.', '--all')

    write(ann, RESTORED, n => `a slip in file ${n}\n`)
    const restored = timed(() => ann.quarn('restore', 'plans', 'files'))
    if (read(ann, 7) !== 'the first text of file 7\n') throw new Error('the folder was not restored')

    for (const person of [ann, bob]) {
      write(person, CLASHES, n => `what ${person.name} makes of file ${n}\n`)
      person.quarn('commit', 'plans', '-m', 'all of them')
    }
    ann.quarn('push', 'plans')
    const clashes = timed(() => bob.quarn('push', 'plans', '--wait'))
    const kept = bob.quarn('swap', 'plans').match(/ {2}kept: ann/g)?.length
    if (kept !== CLASHES) throw new Error(`${kept} files are in two versions, not ${CLASHES}`)

    const times = { restored, clashes }
    console.log(`  a folder of ${RESTORED} changed files restored  ${said(restored, MOST_MS.restored)}`)
    console.log(`  a push that meets ${CLASHES} clashes           ${said(clashes, MOST_MS.clashes)}`)
    const slow = Object.keys(times).filter(what => times[what] > MOST_MS[what])
    if (slow.length > 0) throw new Error(`slower than wanted: ${slow.join(', ')}`)
  } finally {
    cloud.kill()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

function personOf(folder, name, addresses) {
  const home = join(folder, name)
  mkdirSync(home)
  const account = ['account', name, `${name.toLowerCase()}@example.com`, '--data', join(folder, 'cloud')]
  const env = {
    ...process.env,
    ...addresses,
    HOME: home,
    XDG_DATA_HOME: home,
    XDG_RUNTIME_DIR: home,
    VELLORAN_USER_DATA: join(home, 'data'),
    VELLORAN_TOKEN: execFileSync(process.execPath, [CLOUD, ...account], { encoding: 'utf8' }).trim(),
    VELLORAN_SAVE_AS: `${name} <${name.toLowerCase()}@example.com>`,
    VELLORAN_KELM_DAEMON_IDLE_MS: '30000',
  }
  const quarn = (...args) => {
    const ended = spawnSync(process.execPath, [QUARN, ...args], { cwd: home, env, encoding: 'utf8' })
    if (ended.status !== 0) throw new Error(`quarn ${args.join(' ')}: ${ended.stdout}${ended.stderr}`)
    return ended.stdout
  }
  return { name, home, quarn }
}

async function addressesIn(file) {
  for (let tries = 0; !existsSync(file); tries++) {
    if (tries > 200) throw new Error('the cloud did not start')
    await wait(100)
  }
  return Object.fromEntries(
    [...readFileSync(file, 'utf8').matchAll(/^export (\w+)=(.*)$/gm)].map(line => line.slice(1)),
  )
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

function timed(work) {
  const start = performance.now()
  work()
  return performance.now() - start
}

function said(ms, most) {
  return `${(ms / 1000).toFixed(2).padStart(6)} s (aim: ${most / 1000} s)`
}
