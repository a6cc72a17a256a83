import type { KelmResult } from '../kelm-result.ts'
import { jsonLine } from './output-lines.ts'

/** The vault refused a run's token. */
export const STALE_TOKEN = /token_stale|\bNot authenticated\b/

const WORDS = {
  /** The vault was there and could not answer. */
  vaultBusy:
    /Disconnected|\b503\b|\bunavailable\b|could not answer; try again|cannot be read right now|could not read remote revision/i,
  staleToken: STALE_TOKEN,
  diskFull: /no space left|not enough space|disk full|disk is full|ENOSPC/i,
  mayHaveClashed: /staged state|conflict/i,
}

/** What can keep a run from moving files or saves, as far as its output tells of it. */
export type WhyStopped = ReturnType<typeof whyStopped>

export function whyStopped(out: string) {
  return {
    ...told(out, WORDS),
    /** The unsaved files in its way, as far as they are named; absent when it stopped at none. */
    edits: editsInTheWay(out),
    /** The vault's sentence on a project that was taken down. */
    takenDown: takenDownWords(out),
    /** The project is gone from the vault, or this person was taken off it. */
    goneFromVault: remoteGoneWords(out),
  }
}

/** What an output tells, by a table of the engine's words: a field for each of its lines. */
export function told<Words extends Record<string, RegExp>>(out: string, words: Words) {
  const tells = Object.entries(words).map(([meaning, said]) => [meaning, said.test(out)])
  return Object.fromEntries(tells) as { [Meaning in keyof Words]: boolean }
}

/** The unsaved files at which a move stopped, as far as the engine names them; undefined when it stopped at none. */
export function editsInTheWay(out: string): string[] | undefined {
  if (!/Local modifications prevent synchronization|File has local changes/i.test(out)) return undefined
  const named = out.matchAll(/File has local changes:[ \t]*(.+?)(?: \([^(\n]*)?$/gim)
  return [...new Set([...named].map(match => match[1]!.trim()))]
}

/** What the engine prints, in one form or another, when a project's cloud copy is gone. */
const GONE_PATTERNS = [
  /Failed to load repository metadata/i,
  /Remote branch does not exist/i,
  /No remote configured/i,
  /failed to load current latest state: Not found/i,
  /Branch \S+ already exists, use switch instead/i,
  /Address not found:\s*[0-9a-f]{32,64}-0{8,}/i,
  /Not found[\s\S]{0,240}Failed to list repositories/i,
  /not authorized for this repository \((?:this project was deleted|this project is not in the cloud|no project in the cloud|repository has no ownership record)/i,
  /cannot create this repository \(this project was deleted/i,
  /this project was deleted from the cloud/i,
  /this project is not in the cloud/i,
]

const TAKEN_DOWN = /taken down under our content policy/i
const MAIN_REFUSED = /main is protected on this project|main takes a save only once its required actions/i

/** The sentence in an output that says the project was taken down, or null. */
export function takenDownWords(output: string): string | null {
  const sentence = output.split(/[\r\n"]/).find(stretch => TAKEN_DOWN.test(stretch))
  return sentence?.trim() ?? null
}

/** Whether an output says that the cloud copy is gone. */
export function remoteGoneWords(output: string): boolean {
  if (output === '' || TAKEN_DOWN.test(output) || MAIN_REFUSED.test(output)) return false
  return GONE_PATTERNS.some(pattern => pattern.test(output))
}

const MISSING_PIECE = /address not found|failed reading data for diff|payload not found/i
const NO_VAULT = /no remote configured/i

/** Whether an output says that a piece of a save is not in this copy. */
export function lacksPiece(output: string): boolean {
  return output.split('\n').some(line => MISSING_PIECE.test(line) && !tellsOfFiles(line))
}

/** Other records carry the names and lines of the person's files, which may hold the same words. */
function tellsOfFiles(line: string): boolean {
  const tagName = line.startsWith('{') ? jsonLine(line)?.tagName : undefined
  return tagName !== undefined && tagName !== 'log' && tagName !== 'complete'
}

/** A read that lacked a piece told only a part, however well it ended. */
export function wholeRead<R extends KelmResult>(run: R): R {
  return { ...run, ok: run.ok && !lacksPiece(run.out) }
}

/** Whether a run failed for want of what only the vault may have. */
export function needsVault({ ok, out }: KelmResult): boolean {
  return !ok && (lacksPiece(out) || NO_VAULT.test(out))
}
