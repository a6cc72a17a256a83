// A small search service in place of Vornide: `vornide FOLDER --pipe ADDRESS --data FOLDER`. A program that starts it
// with a channel is told each line that comes in, and can force what the service does (`Switches`).
import { rmSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import { fieldsOf } from '../../src/base/json-of.ts'
import { lineCutter } from '../../src/base/line-cutter.ts'
import { readFolder } from './search.ts'
import { type Asked, answerTo, keptState, type Service } from './verbs.ts'

const AUTH_WORD = process.env.VELLORAN_VORNIDE_AUTH || 'process'

/** What tests force the service to do. */
type Switches = {
  /** The first line of a connection, in place of asking who the client is; empty for silence. */
  greeting?: string
  /** Ends each new connection before a word. */
  hangUp?: boolean
  deny?: boolean
  /** How long the answers to a verb wait, in ms. */
  late?: Record<string, number>
  /** Verbs that get no answer. */
  silent?: string[]
  /** What stands in place of the next answer to a verb, whatever it is. */
  instead?: Record<string, string>
  /** Ends the connection when a verb comes in, once. */
  dropAt?: string
  /** Bytes that go out at a time. */
  pieces?: number
}
let forced: Switches = {}

const { positionals, values } = parseArgs({
  allowPositionals: true,
  options: { pipe: { type: 'string' }, data: { type: 'string' } },
})
const [folder] = positionals
if (!folder || !values.pipe || !values.data) {
  console.error('usage: vornide FOLDER --pipe ADDRESS --data FOLDER')
  process.exit(2)
}

const service = { index: readFolder(resolve(folder)), kept: keptState(values.data) }
await serve(values.pipe, service, (connection, line) => process.send?.({ connection, line }))
process.on('message', switches => {
  // All that was forced before ends.
  forced = switches as Switches
  process.send?.('forced')
})
process.on('disconnect', () => process.exit())
process.send?.('listening')

type Heard = (connection: number, line: string) => void

/** Listens at the address. Each connection is asked who it is, and then answered request by request. */
async function serve(address: string, service: Service, heard: Heard): Promise<void> {
  // A socket's file stays after a process that was killed; a pipe of Windows has none.
  if (process.platform !== 'win32') rmSync(address, { force: true })
  let connections = 0
  const server = createServer(socket => {
    const connection = ++connections
    talk(socket, service, line => heard(connection, line))
  })
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(address, resolve))
}

function talk(socket: Socket, service: Service, heard: (line: string) => void): void {
  const { greeting, hangUp, deny } = forced
  if (hangUp) return void socket.destroy()
  let written = Promise.resolve()
  const write = (text: string) => {
    written = written.then(() => writeInPieces(socket, `${text}\n`))
  }
  const ready = JSON.stringify({ ready: true, fileCount: service.index.fileCount, watcher: false })
  let known = greeting?.includes('"ready"') ?? false
  let turn = Promise.resolve()
  let newest = 0

  const cutter = lineCutter(line => {
    heard(line)
    const said = fieldsOf(line)
    if (known) {
      const number = said.cmd === 'find_in_files' ? ++newest : newest
      turn = turn.then(() => answer(said as Asked, () => newest !== number))
      return
    }
    known = said.auth === AUTH_WORD && !deny
    write(known ? ready : JSON.stringify({ error: 'auth_denied', reason: 'not one of ours' }))
  })
  const answer = async (asked: Asked, isReplaced: () => boolean) => {
    const { late, silent, instead } = forced
    if (forced.dropAt === asked.cmd) {
      delete forced.dropAt
      return void socket.destroy()
    }
    if (silent?.includes(asked.cmd)) return
    if (late?.[asked.cmd]) await wait(late[asked.cmd])
    const other = instead?.[asked.cmd]
    if (other !== undefined) delete instead![asked.cmd]
    const tellPart = (part: object) => write(JSON.stringify(part))
    write(other ?? JSON.stringify(await answerTo(service, asked, { isReplaced, tellPart })))
  }

  socket.on('data', cutter.push)
  socket.on('error', () => {})
  if (greeting !== '') write(greeting ?? '{"auth":"required"}')
}

async function writeInPieces(socket: Socket, text: string): Promise<void> {
  const { pieces } = forced
  if (!pieces) return void socket.write(text)
  const bytes = Buffer.from(text)
  for (let at = 0; at < bytes.length; at += pieces) {
    socket.write(bytes.subarray(at, at + pieces))
    await wait(1)
  }
}
