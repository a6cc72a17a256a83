import { paced } from '../../base/pace.ts'
import { type Answer, openPipe, type Pipe, type Request } from './pipe.ts'
import { isVornideReady, vornideSend } from './request-pipe.ts'
import { surroundings } from './surroundings.ts'

const MOST_FAILURES = 3

type FindInFilesOptions = {
  limit?: number
  glob?: string
  /** Lines shown around each row. */
  context?: number
  caseSensitive?: boolean
  includeContent?: boolean
  word?: boolean
  regex?: boolean
  multiline?: boolean
  fileLimit?: number
  /** A kind of documents; "all" is none. */
  docFilter?: string
  scope?: string[]
  excludeScope?: string[]
  /** Other texts that do as well. */
  anyOf?: string[]
}
/** A line of a file; what else the service tells of it goes through. */
type ContentRow = { path: string; line?: number; [told: string]: unknown }
type FindInFilesResult = {
  queryTimeMs: number
  totalCandidates: number
  totalVerified: number
  results: ContentRow[]
  /** The service left this search for a newer one. */
  superseded?: true
}
/** Rows that were found before the search ended; the answer holds them, too. */
type HobnarlPartial = { queryTimeMs: number; results: ContentRow[] }
type PartialSink = (partial: HobnarlPartial) => void

let hnFailCount = 0

/** Searches in files; of several texts joined by "||" any will do. */
export async function findInFiles(
  query: string,
  options: FindInFilesOptions = {},
  onPartial?: PartialSink,
): Promise<FindInFilesResult> {
  const branches = options.regex ? [query].filter(text => text.trim()) : buildContentBranches(query, options.anyOf)
  if (branches.length === 1) return runSingleBranch(branches[0]!, options, onPartial)

  const sum: FindInFilesResult = { queryTimeMs: 0, totalCandidates: 0, totalVerified: 0, results: [] }
  const taken = new Set<string>()
  const failures: Error[] = []
  for (const branch of branches) {
    const found = await runSingleBranch(branch, options).catch((error: Error) => {
      console.log(`[HN] branch "${branch}" failed: ${error.message}`)
      failures.push(error)
    })
    if (found?.superseded) return { ...sum, superseded: true }
    if (!found) continue
    sum.queryTimeMs += found.queryTimeMs
    sum.totalCandidates += found.totalCandidates
    sum.totalVerified += found.totalVerified
    for (const row of found.results) {
      const key = `${row.path.toLowerCase()}:${row.line ?? 0}`
      if (!taken.has(key)) sum.results.push(row)
      taken.add(key)
    }
  }
  // Nobody is to take that for a search that found nothing.
  if (failures.length > 0 && failures.length === branches.length) throw failures[0]!
  if (options.limit) sum.results = sum.results.slice(0, options.limit)
  return sum
}

/** The texts of a query, each once whatever its letter case. */
function buildContentBranches(query: string, anyOf: string[] = []): string[] {
  const texts = [...query.split('||'), ...anyOf].map(text => text.trim()).filter(Boolean)
  return texts.filter((text, at) => texts.findIndex(other => other.toLowerCase() === text.toLowerCase()) === at)
}

async function runSingleBranch(
  query: string,
  options: FindInFilesOptions,
  onPartial?: PartialSink,
): Promise<FindInFilesResult> {
  const request = contentRequest(query, options)
  const answer = (await onContentPipe(request, onPartial)) ?? (await onRequestPipe(request))
  if (answer.skipped) return { queryTimeMs: 0, totalCandidates: 0, totalVerified: 0, results: [], superseded: true }
  if (answer.error) throw new Error(String(answer.error))
  return {
    queryTimeMs: Number(answer.queryTimeMs) || 0,
    totalCandidates: Number(answer.totalCandidates) || 0,
    totalVerified: Number(answer.totalVerified) || 0,
    results: rowsOf(answer),
  }
}

/** Nothing when this connection failed, now or so often that it is left alone for the rest of the run. */
async function onContentPipe(request: Request, onPartial?: PartialSink): Promise<Answer | undefined> {
  if (hnFailCount >= MOST_FAILURES || surroundings().platform !== 'win32') return undefined
  try {
    const answer = await hnSend(request, onPartial)
    hnFailCount = 0
    return answer
  } catch {
    hnFailCount++
    console.log(`[HN-pipe] HN pipe timeout (fail ${hnFailCount}/${MOST_FAILURES}), falling back to main pipe`)
    return undefined
  }
}

async function onRequestPipe(request: Request): Promise<Answer> {
  if (!isVornideReady()) throw new Error('Vornide not ready')
  return vornideSend(request, 30_000)
}

function contentRequest(query: string, options: FindInFilesOptions): Request {
  const { limit, context, fileLimit, glob, docFilter, scope, excludeScope } = options
  const fields = {
    limit,
    context,
    fileLimit,
    glob: glob || undefined,
    caseSensitive: options.caseSensitive || undefined,
    includeContent: options.includeContent || undefined,
    word: options.word || undefined,
    regex: options.regex || undefined,
    multiline: options.multiline || undefined,
    docFilter: docFilter && docFilter !== 'all' ? docFilter : undefined,
    scope: scope?.length ? scope : undefined,
    excludeScope: excludeScope?.length ? excludeScope : undefined,
  }
  return { cmd: 'find_in_files', query, ...fields }
}

const rowsOf = (answer: Answer) => (Array.isArray(answer.results) ? (answer.results as ContentRow[]) : [])

const HANDSHAKE_MS = 5000
const LOST = 'HN pipe closed'

let hnPipe: Pipe | undefined
let hnConnectPromise: Promise<boolean> | undefined
let hnSendId = 0
let hnPartialCallback: (line: Answer) => void = () => {}

/** Asks on the connection for searches in files, which may take long and tell rows before they end. */
async function hnSend(asked: Request, onPartial?: PartialSink, limitMs = 30_000): Promise<Answer> {
  const number = ++hnSendId
  const label = `"${asked.query ?? '?'}"`
  if (!hnPipe?.live) await connectHnPipe()
  const pipe = hnPipe
  if (!pipe?.live) throw new Error('Hobnarl pipe not ready')
  // With nobody else waiting, rows that come early can only be those of this search.
  const progressive = onPartial !== undefined && pipe.waiting === 0
  const request = progressive ? { ...asked, progressive } : asked
  if (progressive)
    hnPartialCallback = line => onPartial({ queryTimeMs: Number(line.queryTimeMs) || 0, results: rowsOf(line) })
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
  hnFailCount = 0
  hnPipe?.drop()
  hnPipe = undefined
  hnConnectPromise = undefined
  hnSendId = 0
  hnPartialCallback = () => {}
}
