import type { KelmResult } from '../kelm-result.ts'
import { jsonLine } from './kelm-rows.ts'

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
