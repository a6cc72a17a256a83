/*
 * Writes trace lines to standard error for engine runs, their streamed output and HTTP requests,
 * each switched on by the environment. Results, lines and responses pass through unchanged, and
 * errors are thrown on. Times are whole milliseconds, and the number after @ is counted from the
 * start of the process's performance clock.
 */
import { aroundLocalFetch } from '../cloud/ask-cloud.ts'
import { switches } from './environment-switches.ts'
import type { KelmResult } from './kelm-result.ts'

/** Runs the engine with a trace line on standard error, when tracing is on. */
export async function traced(args: readonly string[], run: () => Promise<KelmResult>): Promise<KelmResult> {
  if (!switches().kelmTrace) return run()
  const start = performance.now()
  const result = await run()
  const head = `[kelm ${since(start)} ms ${result.ok ? 'ok' : 'FAIL'} @${Math.round(start)}] ${args.join(' ')}`
  note(result.ok ? head : `${head} :: ${oneLine(result.out, 600)}`)
  return result
}

/**
 * Called by withTokenRetry between its two attempts; the 0 ms is fixed text, not a measurement.
 */
export function traceStale(args: readonly string[], result: KelmResult): void {
  if (!switches().kelmTrace) return
  note(`[kelm 0 ms FAIL] ${args.join(' ')} :: ${oneLine(result.out, 300)} (a fresh token, once more)`)
}

export function traceExited(args: readonly string[]): void {
  if (switches().kelmTrace) note(`[kelm exited @${Math.round(performance.now())}] ${args.join(' ')}`)
}

/** Hands each line of a streamed run also to standard error, when that is asked for. */
export function tracingLines(onLine: (line: string) => void): (line: string) => void {
  if (!switches().kelmTrace || process.env.VELLORAN_KELM_TRACE_OUT !== '1') return onLine
  const start = performance.now()
  return line => {
    // The time counts from the wrapping, not from the previous line. Only the trace is cut short;
    // onLine gets the whole line.
    note(`    | +${String(since(start)).padStart(5)} ms ${line.slice(0, line.includes('[kelm-http]') ? 4000 : 200)}`)
    onLine(line)
  }
}

/** Wraps the process's HTTP client so that each request leaves a trace line. */
export function traceHttp(): void {
  // To be called once: a second call would wrap the wrapped fetch, and each request would leave
  // two lines.
  if (process.env.VELLORAN_HTTP_TRACE !== '1' || typeof globalThis.fetch !== 'function') return
  globalThis.fetch = tracedFetch(globalThis.fetch)
  aroundLocalFetch(tracedFetch)
}

function tracedFetch(plain: typeof fetch): typeof fetch {
  return async (input, init) => {
    const start = performance.now()
    const what = requestWords(input, init)
    try {
      const answer = await plain(input, init)
      // Fetch resolves when the headers are in, so the time leaves out reading the body.
      note(`[http ${since(start)} ms ${answer.status} @${Math.round(start)}] ${what}`)
      return answer
    } catch (error) {
      note(`[http ${since(start)} ms FAIL] ${what} :: ${error instanceof Error ? error.message : error}`)
      throw error
    }
  }
}

function requestWords(input: string | URL | Request, init?: RequestInit): string {
  const request = input instanceof Request ? input : undefined
  const method = init?.method ?? request?.method ?? 'GET'
  try {
    const { host, pathname } = new URL(request?.url ?? String(input))
    // The query string is left out; an address that URL can't parse, such as a relative one, shows
    // as "?".
    return `${method} ${host}${pathname}`
  } catch {
    return `${method} ?`
  }
}

function since(start: number): number {
  return Math.round(performance.now() - start)
}

function oneLine(text: string, most: number): string {
  return text.replace(/\s+/g, ' ').slice(0, most)
}

function note(line: string): void {
  process.stderr.write(`${line}\n`)
}
