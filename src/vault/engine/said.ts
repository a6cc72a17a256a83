import type { KelmResult } from './kelm-result.ts'

/** The meanings of a table of the engine's words, each as a field that says whether an output has it. */
export type Told<Words> = { [Meaning in keyof Words]: boolean }

/** What an output tells, by such a table. Each kind of run has its own, in the file that makes its answer. */
export function told<Words extends Record<string, RegExp>>(out: string, words: Words): Told<Words> {
  return Object.fromEntries(Object.entries(words).map(([meaning, said]) => [meaning, said.test(out)])) as Told<Words>
}

/** The vault refused a run's token. */
export const STALE_TOKEN = /token_stale|\bNot authenticated\b/

const WORDS = {
  // A push.
  'run is stale': /run_stale|branch moved while|not a fast-forward/i,
  // A sync.
  'edits in the way': /Local modifications prevent synchronization|File has local changes/i,
  'already there': /Already on branch/i,
  'local history only': /could not read remote revision.*synchronizing against local history only/i,
  // Whether the vault answered.
  'vault busy':
    /Disconnected|\b503\b|\bunavailable\b|could not answer; try again|cannot be read right now|could not read remote revision/i,
  'stale token': STALE_TOKEN,
  // A save.
  'metadata unknown': /unexpected argument '--metadata'/,
  'nothing to save': /nothing (?:is )?staged|nothing to commit|no changes/i,
  'branch moved on meanwhile': /branch has been advanced by another instance/i,
  'still in conflict': /still in conflict/i,
  erased: /"fileObliterate"/,
  // A read.
  'piece not here': /address not found/i,
  // Anything.
  'not found': /not found/i,
  'not signed in': /authentication credentials|authorization header|not authorized|unauthenticated/i,
  'no such place': /Invalid path/,
  'already exists': /already exist/i,
  'disk full': /no space left|not enough space|disk full|disk is full|ENOSPC/i,
} satisfies Record<string, RegExp>

export type Meaning = keyof typeof WORDS

export function engineSaid(output: string, meaning: Meaning): boolean {
  return WORDS[meaning].test(output)
}

/** Whether a run failed: the engine may end well although something inside it did not. */
export function hasFailed({ ok, out }: KelmResult): boolean {
  return !ok || /\[error\]/i.test(out)
}
