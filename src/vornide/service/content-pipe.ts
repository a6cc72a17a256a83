import { paced } from '../../base/pace.ts'
import type { Answer } from './answer-queue.ts'
import { openPipe, type Pipe, type Request } from './pipe.ts'
import { isVornideReady, vornideSend } from './request-pipe.ts'

const HANDSHAKE_MS = 5000
const LOST = 'HN pipe closed'

let hnPipe: Pipe | undefined
let hnConnectPromise: Promise<boolean> | undefined
let hnSendId = 0
let hnPartialCallback: (line: Answer) => void = () => {}

/** Asks on the connection for searches in files, which may take long and tell rows before they end. */
export async function hnSend(request: Request, limitMs = 30_000): Promise<Answer> {
  const number = ++hnSendId
  const label = `"${request.query ?? '?'}"`
  if (!hnPipe?.live) await connectHnPipe()
  const pipe = hnPipe
  if (!pipe?.live) throw new Error('Hobnarl pipe not ready')
  if (number === 1 || number % 10 === 0) void tellState(pipe)
  console.debug(`[HN-pipe] #${number} SEND ${label} (${JSON.stringify(request).length}B)`)
  const begun = performance.now()
  const late = () => `#${number} TIMEOUT ${label} after ${limitMs}ms (queue=${pipe.waiting})`
  const answer = await pipe.ask(request, paced(limitMs), late)
  if (answer.error === LOST) throw new Error(LOST)
  const rows = Array.isArray(answer.results) ? answer.results.length : 0
  const found = `verified=${answer.totalVerified ?? '?'}, results=${rows}`
  console.debug(`[HN-pipe] #${number} DONE ${label}: ${(performance.now() - begun).toFixed(1)}ms, ${found}`)
  return answer
}

/** Whether nobody else waits on it: rows that come early can only be those of the newest search. */
export function isContentPipeIdle(): boolean {
  return !hnPipe?.waiting
}

export function setPartialSink(sink: (line: Answer) => void): void {
  hnPartialCallback = sink
}

/** One attempt, shared by all who want it. */
function connectHnPipe(): Promise<boolean> {
  if (hnPipe?.live) return Promise.resolve(true)
  hnConnectPromise ??= attemptOnce().finally(() => {
    hnConnectPromise = undefined
  })
  return hnConnectPromise
}

async function attemptOnce(): Promise<boolean> {
  const pipe = openPipe({
    tag: '[HN-pipe]',
    handshakeMs: HANDSHAKE_MS,
    words: {
      silent: ({ destroyed, writable }) => `Connect TIMEOUT (5s), destroyed=${destroyed}, writable=${writable}`,
      unexpected: 'Unexpected first message',
      unasked: 'WARNING: data with empty queue',
      unparsed: (why, line) => `Parse error: ${why}, ${line}`,
      error: ({ message, code }) => `ERROR: ${message} (code=${code})`,
    },
    lost: LOST,
    late: 'Hobnarl response timeout',
    invalid: 'Invalid JSON from HN pipe',
    opened() {
      hnPipe = pipe
      console.log('[HN-pipe] Connected')
    },
    ready(line, wasChallenged) {
      console.log(`[HN-pipe] Ready${wasChallenged ? '' : ' (no-auth)'}: fileCount=${line.fileCount ?? '?'}`)
    },
    heard(line) {
      if (line.partial !== true) return undefined
      const rows = Array.isArray(line.results) ? line.results.length : 0
      console.debug(`[HN-pipe] PARTIAL: ${rows} results in ${line.queryTimeMs ?? '?'}ms`)
      try {
        hnPartialCallback(line)
      } catch {}
      return 'taken'
    },
    gone(_, hadError) {
      if (hnPipe === pipe) hnPipe = undefined
      console.log(`[HN-pipe] CLOSED hadError=${hadError}, ${countsOf(pipe)}`)
    },
  })
  return (await pipe.outcome) === 'ready'
}

function countsOf(pipe: Pipe): string {
  const { bytes, chunks, waiting } = pipe.facts()
  return `bytesRecv=${bytes}, dataEvents=${chunks}, queue=${waiting}`
}

async function tellState(pipe: Pipe): Promise<void> {
  const { writable, destroyed } = pipe.facts()
  console.log(`[HN-pipe] pipe-state: writable=${writable}, destroyed=${destroyed}, ${countsOf(pipe)}`)
  if (!isVornideReady()) return
  const status = await vornideSend({ cmd: 'hobnarl_status' }, 3000).catch(() => undefined)
  if (!status) return
  const facts = `state=${status.state}, files=${status.fileCount}, ngrams=${status.ngramCount}`
  console.log(`[HN-pipe] main-pipe hobnarl_status: ${facts}`)
}

export function resetForTests(): void {
  hnPipe?.drop()
  hnPipe = undefined
  hnConnectPromise = undefined
  hnSendId = 0
  hnPartialCallback = () => {}
}
