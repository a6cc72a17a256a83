import { connect } from 'node:net'
import { isRecord } from '../../base/json-of.ts'
import { lineCutter } from '../../base/line-cutter.ts'
import { paced } from '../../base/pace.ts'
import { surroundings } from './surroundings.ts'

const VORNIDE_ZOMBIE_MS = 15_000
const VORNIDE_ZOMBIE_CHECK_MS = 3000

/** How an attempt to connect ended; `refused` when the service said something else than it should. */
export type Outcome = 'ready' | 'refused' | 'failed'
export type Request = { cmd: string; [field: string]: unknown }

/** How one of the client's two connections speaks, and what it does beside asking. */
type PipeKind = {
  tag: string
  handshakeMs: number
  words: PipeWords
  /** What requests are told that waited when the connection was lost, got no answer in time, or one that is no JSON. */
  lost: string
  late: string
  invalid: string
  opened(): void
  /** The service wants to know who we are. */
  challenged?(): void
  ready(line: Answer, wasChallenged: boolean): void
  /** Hears each line before the requests do. */
  heard?(line: Answer): 'taken' | 'denied' | undefined
  /** The connection is gone; who waits is answered after this. */
  gone(wasReady: boolean, hadError: boolean): void
}

/** What the log says of a connection. */
type PipeWords = {
  /** The service stays silent when it is greeted. */
  silent(facts: PipeFacts): string
  /** Begins the line with a first answer that is none, or with one that nobody waits for. */
  unexpected: string
  unasked: string
  unparsed(why: string, line: string): string
  error(error: NodeJS.ErrnoException, facts: PipeFacts): string
}
type PipeFacts = {
  seconds: number
  bytes: number
  chunks: number
  sent: number
  heard: number
  waiting: number
  rest: string
  writable: boolean
  destroyed: boolean
}

/** One connection to the search service: a JSON object on each line, and answers in the order of the requests. */
export type Pipe = {
  readonly outcome: Promise<Outcome>
  /** Whether it answers requests now. */
  readonly live: boolean
  readonly waiting: number
  /** Rejects when no answer comes in time or it is no JSON; `late` has other words for the log than usual. */
  ask(request: Request, limitMs: number, late?: () => string): Promise<Answer>
  /** Ends the connection for good: nobody who waits is answered, nothing follows. */
  drop(): void
  facts(): PipeFacts
}

export function openPipe(kind: PipeKind): Pipe {
  const log = (text: string) => console.log(`${kind.tag} ${text}`)
  const queue = answerQueue()
  const begun = Date.now()
  let bytes = 0
  let chunks = 0
  let sent = 0
  let heard = 0
  let lastReceived = begun
  let state: 'greeting' | 'challenged' | 'ready' | 'gone' = 'greeting'
  let settle: (outcome: Outcome) => void = () => {}
  const outcome = new Promise<Outcome>(resolve => {
    settle = resolve
  })

  const socket = connect(surroundings().pipe)
  const timers = [
    setTimeout(() => {
      if (state === 'ready') return
      log(kind.words.silent(facts()))
      socket.destroy()
    }, paced(kind.handshakeMs)),
  ]
  const cutter = lineCutter(line => {
    if (state !== 'gone' && line.trim() !== '') hear(line)
  })

  socket.on('connect', kind.opened)
  socket.on('data', chunk => {
    lastReceived = Date.now()
    bytes += chunk.length
    chunks++
    cutter.push(chunk)
  })
  socket.on('error', (error: NodeJS.ErrnoException) => {
    if (bytes > 0) log(kind.words.error(error, facts()))
  })
  socket.on('close', hadError => {
    if (state === 'gone') return
    const wasReady = state === 'ready'
    end()
    kind.gone(wasReady, hadError)
    queue.answerAll({ error: kind.lost })
  })

  function hear(text: string): void {
    heard++
    const read = lineOf(text)
    const line = typeof read === 'string' ? undefined : read
    if (typeof read === 'string') log(kind.words.unparsed(shown(read), shown(text)))
    if (state === 'greeting') {
      if (line) greet(line, text)
    } else if (state === 'challenged' && line?.ready === true) becomeReady(line, true)
    else answer(line, text)
  }

  function greet(line: Answer, text: string): void {
    if (line.ready === true) becomeReady(line, false)
    else if (line.auth === 'required') {
      state = 'challenged'
      kind.challenged?.()
      socket.write(`${JSON.stringify({ auth: authWord() })}\n`)
    } else {
      log(`${kind.words.unexpected}: ${shown(text)}`)
      refuse()
    }
  }

  function answer(line: Answer | undefined, text: string): void {
    const special = line && kind.heard?.(line)
    if (special === 'denied') refuse()
    if (special) return
    // A line that is no JSON stood for an answer all the same: the next one belongs to the next request.
    if (!queue.answer(line)) log(`${kind.words.unasked}: ${shown(text)}`)
  }

  function becomeReady(line: Answer, wasChallenged: boolean): void {
    state = 'ready'
    timers.push(setInterval(closeWhenDead, paced(VORNIDE_ZOMBIE_CHECK_MS)).unref())
    kind.ready(line, wasChallenged)
    settle('ready')
  }

  function refuse(): void {
    settle('refused')
    socket.destroy()
  }

  function closeWhenDead(): void {
    // A request that may take longer than others keeps its connection for as long.
    const limit = Math.max(paced(VORNIDE_ZOMBIE_MS), queue.limitMs)
    if (!pipeLooksDead(Date.now(), lastReceived, queue.waitingSince, queue.size, limit)) return
    const silent = `${queue.size} pending, no recv in ${Date.now() - Math.max(lastReceived, queue.waitingSince)}ms`
    log(`ZOMBIE PIPE DETECTED: ${silent}. Destroying and reconnecting.`)
    socket.destroy()
  }

  function end(): void {
    state = 'gone'
    for (const timer of timers) clearTimeout(timer)
    settle('failed')
  }

  const facts = (): PipeFacts => ({
    seconds: Math.round((Date.now() - begun) / 1000),
    bytes,
    chunks,
    sent,
    heard,
    waiting: queue.size,
    rest: cutter.rest,
    writable: socket.writable,
    destroyed: socket.destroyed,
  })

  return {
    outcome,
    get live() {
      return state === 'ready' && !socket.destroyed
    },
    get waiting() {
      return queue.size
    },
    ask(request, limitMs, late) {
      const text = JSON.stringify(request)
      const number = ++sent
      return new Promise((resolve, reject) => {
        const place = queue.add(answer => {
          clearTimeout(timer)
          if (answer) resolve(answer)
          else reject(new Error(kind.invalid))
        }, limitMs)
        const timer = setTimeout(() => {
          log(late?.() ?? `TIMEOUT on send #${number}: ${text.slice(0, 150)} (${stateWords(facts())})`)
          place.take = () => {}
          reject(new Error(kind.late))
        }, limitMs)
        if (!socket.write(`${text}\n`)) log(`WARNING: write backpressure on send #${number} (queue=${queue.size})`)
      })
    },
    drop() {
      if (state !== 'gone') end()
      socket.destroy()
    },
    facts,
  }
}

/** How the client names itself; the service takes one word only. */
const authWord = () => process.env.VELLORAN_VORNIDE_AUTH || 'process'

const stateWords = ({ waiting, writable, destroyed }: PipeFacts) =>
  `queue=${waiting}, writable=${writable}, destroyed=${destroyed}`

/** What a line holds, or why it holds nothing. */
function lineOf(text: string): Answer | string {
  try {
    const line: unknown = JSON.parse(text)
    return isRecord(line) ? (line as Answer) : 'no object'
  } catch (error) {
    return (error as Error).message
  }
}

/** The beginning of a line for the log. The key of the capture library comes this way, too: long rows of hex digits go. */
export function shown(line: string): string {
  return line.replace(/[0-9a-f]{8,}/gi, '...').slice(0, 200)
}

/** Takes the answer, or nothing when the line that stood in its place was no JSON. */
type TakeAnswer = (answer: Answer | undefined) => void
export type Answer = Record<string, unknown>

/** A request's place; whoever gives up on the request keeps it, for its answer still comes. */
type Place = { take: TakeAnswer; limitMs: number }

/** The requests of one connection. The service answers in their order, so the place alone tells whose an answer is. */
type AnswerQueue = {
  readonly size: number
  /** When the queue last became filled. */
  readonly waitingSince: number
  /** How long the oldest request may take. */
  readonly limitMs: number
  add(take: TakeAnswer, limitMs: number): Place
  /** Hands an answer to the oldest request; false when nobody waits. */
  answer(answer: Answer | undefined): boolean
  /** Gives all that wait the same answer, the oldest first. */
  answerAll(answer: Answer): void
}

function answerQueue(): AnswerQueue {
  let places: Place[] = []
  let waitingSince = 0
  return {
    get size() {
      return places.length
    },
    get waitingSince() {
      return waitingSince
    },
    get limitMs() {
      return places[0]?.limitMs ?? 0
    },
    add(take, limitMs) {
      if (places.length === 0) waitingSince = Date.now()
      const place = { take, limitMs }
      places.push(place)
      return place
    },
    answer(answer) {
      const place = places.shift()
      place?.take(answer)
      return place !== undefined
    },
    answerAll(answer) {
      const waiting = places
      places = []
      for (const place of waiting) place.take(answer)
    },
  }
}

/** Whether a connection on which requests wait has been silent for too long. */
function pipeLooksDead(
  now: number,
  lastReceived: number,
  waitingSince: number,
  pending: number,
  limitMs: number,
): boolean {
  return pending > 0 && now - Math.max(lastReceived, waitingSince) > limitMs
}
