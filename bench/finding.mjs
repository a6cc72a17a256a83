// Finding files by name in a home with many: our search beside `find`, and the search service's client beside a bare socket.
import { fork } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { findingsOf } from './support/findings.mjs'
import { HOUSE, inFolder } from './support/in-folder.mjs'

/**
 * Also the step of the outer loop below: `n` is the number of the folder's first file, so a count
 * of 200,000 gives 2,000 project folders, and file numbers never repeat. A count that is no
 * multiple of 100 is rounded up.
 */
const IN_A_FOLDER = 100

export default async function finding(count = 200_000) {
  // Not in the temporary folder, where no search looks.
  await inFolder(async (home, compile) => {
    for (let n = 0; n < count; n += IN_A_FOLDER) {
      const folder = join(home, `year-${n % 50}`, `project-${n}`)
      mkdirSync(folder, { recursive: true })
      for (let file = n; file < n + IN_A_FOLDER; file++) writeFileSync(join(folder, `file-${file}.txt`), '')
    }
    // The made home takes the place of the real one for both programs, and NAMES gives the same
    // HOME to `find`, so the two searches face the same files.
    const env = { ...process.env, HOME: home, XDG_CACHE_HOME: '' }
    const names = findingsOf(await compile(NAMES), [], env)
    console.log(`${count} files in the home, median ms:`)
    console.log(`  find             ${names.find.toFixed(1)}`)
    for (const what of ['found', 'absent', 'everywhere'])
      console.log(
        `  ${what.padEnd(16)} ${names[what].toFixed(1)}, ${(names[what] / names.find).toFixed(3)} times (aim: 0.1)`,
      )
    console.log(`  index, once      ${names.index.toFixed(0)}`)
    const service = join(home, 'service')
    // fork opens a message channel besides starting the program, and the next line needs it: the
    // service's first message is taken as the sign that it listens. Connecting earlier could fail.
    const vornide = fork(join(HOUSE, 'bin', 'vornide'), [home, '--pipe', service, '--data', join(home, 'kept')])
    await new Promise(listening => vornide.once('message', listening))
    const { bare, client } = findingsOf(await compile(REQUESTS), [service], env)
    // Stopped after both ways have been measured, as they talk to this same service over the same
    // pipe.
    vornide.kill()
    console.log(`a request to the search service: ${bare.toFixed(3)} ms bare, ${client.toFixed(3)} ms with our client`)
  }, userInfo().homedir)
}

/**
 * The index is refreshed before any search is timed and has its own figure, so its cost does not
 * fall on the first search. The searches for 'found' and 'absent' put a running number in the
 * query, which keeps an answer remembered from the last round from serving the next. 'everywhere'
 * asks for a word that is in the name of each made file.
 */
const NAMES = `
  import { spawnSync } from 'node:child_process'
  import { usuallyTakes } from './bench/support/timed.mjs'
  import { findFilesOSRaw } from './src/vornide/find-files.ts'
  import { refreshUserFileIndex, setMaintainOwnIndex } from './src/vornide/platform-tools/linux-search.ts'
  setMaintainOwnIndex(true)
  const index = await usuallyTakes(1, () => refreshUserFileIndex(true))
  const find = await usuallyTakes(9, () => spawnSync('find', [process.env.HOME, '-iname', '*absent*']))
  const found = await usuallyTakes(51, n => findFilesOSRaw({ query: 'file-100' + n }))
  const absent = await usuallyTakes(51, n => findFilesOSRaw({ query: 'absent-' + n }))
  const everywhere = await usuallyTakes(51, () => findFilesOSRaw({ query: 'file' }))
  console.log(JSON.stringify({ index, find, found, absent, everywhere }))`

/**
 * The real console.log is put aside before it is silenced, and prints the result at the end. The
 * bare socket waits for the service's first words, then signs in, then sends one request at a
 * time, since it takes the next data to arrive as the answer. The client is told of the pipe
 * before it connects. Each way makes 1,000 requests unmeasured before the 3,000 that count. Both
 * connections are closed at the end, because an open one would keep the process from ending.
 */
const REQUESTS = `
  import { once } from 'node:events'
  import { connect } from 'node:net'
  import { usuallyTakes } from './bench/support/timed.mjs'
  import { connectVornidePipe, dropVornidePipe, vornideSend } from './src/vornide/service/request-pipe.ts'
  import { setSurroundings } from './src/vornide/service/surroundings.ts'
  const log = console.log
  console.log = () => {}
  const socket = connect(process.argv[2])
  await once(socket, 'data')
  socket.write('{"auth":"process"}\\n')
  await once(socket, 'data')
  const bare = () => {
    socket.write('{"cmd":"access_get"}\\n')
    return once(socket, 'data')
  }
  setSurroundings({ platform: 'win32', pipe: process.argv[2] })
  await connectVornidePipe(1)
  const ours = () => vornideSend({ cmd: 'access_get' })
  await usuallyTakes(1000, bare)
  await usuallyTakes(1000, ours)
  log(JSON.stringify({ bare: await usuallyTakes(3000, bare), client: await usuallyTakes(3000, ours) }))
  socket.destroy()
  dropVornidePipe()`
