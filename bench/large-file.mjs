// A small change in a large file: the bytes that it takes on this disk, on the vault's and on the line, and the time beside
// rsync's. In megabytes: `npm run bench -- large-file=2000`
import { execFile, spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { appendFileSync, closeSync, cpSync, mkdirSync, openSync, readdirSync, writeSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import Database from 'better-sqlite3-multiple-ciphers'
import { QUARN } from './support/in-folder.mjs'
import { personAt, withCloud } from './support/people.mjs'

const MEGABYTE = 1_000_000
const [MOST_BYTES, MOST_TIMES] = [10 * MEGABYTE, 1.5]
/** For so large a file the aim beside rsync is meant: with a smaller one, the start of Node.js weighs more than it does. */
const AIMED_MEGABYTES = 2000

export default async function largeFile(megabytes = 300) {
  await withCloud(async cloud => {
    const line = await countingLine(cloud.addresses.VELLORAN_VAULT_URL)
    cloud.addresses.VELLORAN_VAULT_URL = line.address
    const { home, env } = personAt(cloud, 'Ann')
    const quarn = (...args) => promisify(execFile)(process.execPath, [QUARN, ...args], { cwd: home, env })
    const film = join(home, 'films', 'film.mov')
    const other = join(cloud.folder, 'other.mov')
    mkdirSync(join(home, 'films'))
    for (let written = 0; written < megabytes; written++) appendFileSync(film, randomBytes(MEGABYTE))
    cpSync(film, other)
    const first = await timedWait(() => quarn('init', 'films'))
    const firstPush = await timedWait(() => quarn('push', 'films', '--wait'))
    console.log(`${megabytes} MB: saved for the first time in ${seconds(first)}, sent in ${seconds(firstPush)}`)

    change(film, megabytes)
    const stores = () => [join(home, 'films', '.quarn'), join(cloud.folder, 'cloud')].map(sizeOf)
    const [before, sentBefore] = [stores(), line.bytes()]
    const saved = await timedWait(() => quarn('commit', 'films'))
    const pushed = await timedWait(() => quarn('push', 'films', '--wait'))
    const [here, there] = stores().map((size, at) => size - before[at])
    const sent = line.bytes() - sentBefore
    const grown = { 'kept here': here, 'kept on the vault': there, sent }
    for (const [what, bytes] of Object.entries(grown))
      console.log(`  1 MB changed in it, ${what}: ${(bytes / MEGABYTE).toFixed(1)} MB (aim: 10)`)
    console.log(`  saved in ${seconds(saved)}, sent in ${seconds(pushed)}`)
    const tooMuch = Object.keys(grown).filter(what => grown[what] > MOST_BYTES)

    const start = performance.now()
    const { status } = spawnSync('rsync', ['--no-whole-file', film, other])
    if (status === 0) {
      const times = pushed / (performance.now() - start)
      console.log(`  rsync: ${seconds(performance.now() - start)}: ${times.toFixed(1)} times (aim: ${MOST_TIMES})`)
      if (megabytes >= AIMED_MEGABYTES && times > MOST_TIMES) tooMuch.push('time to send')
    } else console.log('  rsync is not installed: nothing to compare the time with')
    line.end()
    if (tooMuch.length > 0) throw new Error(`more than wanted: ${tooMuch.join(', ')}`)
  })
}

/** Writes 1 MB anew in four places. */
function change(path, megabytes) {
  const file = openSync(path, 'r+')
  for (const share of [0.1, 0.4, 0.5, 0.9])
    writeSync(file, randomBytes(MEGABYTE / 4), 0, MEGABYTE / 4, Math.floor(megabytes * share) * MEGABYTE)
  closeSync(file)
}

/** A way to the vault that counts what people send there. */
async function countingLine(address) {
  const { hostname, port } = new URL(address.replace(/^\w+/, 'http'))
  let bytes = 0
  const server = createServer(near => {
    const far = connect(Number(port), hostname)
    near.on('data', chunk => (bytes += chunk.length))
    for (const [from, to] of [
      [near, far],
      [far, near],
    ])
      from.on('error', () => to.destroy()).pipe(to)
  })
  await new Promise(listening => server.listen(0, '127.0.0.1', listening))
  return {
    address: address.replace(`:${port}`, `:${server.address().port}`),
    bytes: () => bytes,
    end: () => server.close().unref(),
  }
}

/** What the stores in a folder hold, with what their journals still have of it. */
function sizeOf(folder) {
  const stores = readdirSync(folder, { recursive: true }).filter(name => name.endsWith('.db'))
  return stores.reduce((sum, name) => {
    const store = new Database(join(folder, name), { readonly: true })
    const [pages, size] = ['page_count', 'page_size'].map(what => store.pragma(what, { simple: true }))
    store.close()
    return sum + pages * size
  }, 0)
}

async function timedWait(work) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

function seconds(ms) {
  return `${(ms / 1000).toFixed(1)} s`
}
