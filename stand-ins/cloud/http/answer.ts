import type { IncomingHttpHeaders } from 'node:http'

/** The services of the cloud. One listener serves them all, since no two share a route. */
export type Service = 'site' | 'api' | 'hub' | 'share' | 'vault' | 'control'

export type Answer = {
  status: number
  headers?: Record<string, string>
  /** Sent as JSON. */
  json?: unknown
  /** Sent as it is; what is large is made while it is sent, and its route tells its length. */
  bytes?: string | Iterable<Buffer>
}

/** One request, with its body read and parsed. */
export type Ask = {
  method: string
  path: string
  params: Record<string, string>
  query: URLSearchParams
  headers: IncomingHttpHeaders
  /** The JSON body's fields; none for a body that is no object. */
  body: Record<string, unknown>
}

/** A success: every object carries `ok`. */
export function ok(fields: Record<string, unknown> = {}): Answer {
  return { status: 200, json: { ok: true, ...fields } }
}

/** A refusal in the one form that every caller reads. */
export function refuse(status: number, code: string, error: string, more: Record<string, unknown> = {}): Answer {
  return { status, json: { ok: false, error, message: error, code, ...more } }
}

export function text(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

export function texts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter(item => typeof item === 'string') : []
}

/** A whole number of a query within its limits, else the fall-back. */
export function count(value: string | null, fallback: number, least: number, most: number): number {
  if (value === null || !/^\d{1,15}$/.test(value)) return fallback
  return Math.min(Math.max(Number(value), least), most)
}

export type Call = Record<string, unknown>

const CALLS_MOST = 64
/** A batch of tag calls may name 20,000 paths. */
export const BATCH_MOST = 16 * 1024 * 1024

/** The calls that a request to tags or to a board brings, answered one by one and in order. */
export function batchOf(ask: Ask): { ok: true; calls: Call[] } | { ok: false; answer: Answer } {
  const { calls } = ask.body
  const isCall = (call: unknown): call is Call => typeof call === 'object' && call !== null
  if (!Array.isArray(calls) || !calls.every(isCall)) {
    return { ok: false, answer: refuse(400, 'bad_request', 'a list of calls is missing') }
  }
  if (calls.length <= CALLS_MOST) return { ok: true, calls }
  return { ok: false, answer: refuse(400, 'bad_request', `at most ${CALLS_MOST} calls go together`) }
}
