import { type Answer, type Ask, refuse } from './answer.ts'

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
