import type { Answer } from './answer-queue.ts'
import { hnSend, isContentPipeIdle, setPartialSink } from './content-pipe.ts'
import type { Request } from './pipe.ts'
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
  for (const branch of branches) {
    const found = await runSingleBranch(branch, options).catch((error: Error) => {
      console.log(`[HN] branch "${branch}" failed: ${error.message}`)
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
  const progressive = onPartial !== undefined && isContentPipeIdle()
  if (progressive)
    setPartialSink(line => onPartial({ queryTimeMs: Number(line.queryTimeMs) || 0, results: rowsOf(line) }))
  try {
    const answer = await hnSend(progressive ? { ...request, progressive } : request)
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

export function resetForTests(): void {
  hnFailCount = 0
}
