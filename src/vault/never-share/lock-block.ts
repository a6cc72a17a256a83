import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../base/replace-file.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { heedAgreedRules } from './agreed-rules.ts'
import { guardHistory } from './guard-history.ts'
import { locksByName } from './is-never-shared.ts'
import { putBackMovingRules } from './keep-never-share.ts'
import { neverShareLines, textOrEmpty } from './never-share-list.ts'
import { forgetSecretsNote, holdsSecretsAt, isMarked } from './nothing-preset.ts'
import { contentLocksOf } from './private-keys.ts'

/** The lock block at the end of the engine's ignore file stands between these two lines. */
export const LOCK_BEGIN =
  "# velloran: the essentials of this project's .quarnignore, never re-included by a ! line (written by the engine; a line you add between these marks is replaced, add yours outside them)"
export const LOCK_END = '# velloran: end'

/**
 * Brings the lock block of `.quarn/ignore` up to date, so that the engine keeps out what no "!" line may bring back.
 * Runs before most engine runs and writes only what changed. Throws when the file can't be read or written.
 */
export async function lockEssentials(root: string): Promise<void> {
  if (!existsSync(join(root, QUARN_DIR))) return
  guardHistory(root)
  putBackMovingRules(root)
  await heedAgreedRules(root)
  const file = join(root, QUARN_DIR, 'ignore')
  const text = textOrEmpty(file)
  if (!isMarked(root)) forgetSecretsNote(root)
  const nothingMarked = holdsSecretsAt(root)
  const locked = [
    ...locksByName(root, neverShareLines(root) ?? [], nothingMarked),
    ...contentLocksOf(root, nothingMarked),
  ]
  const body = lockedBody(text, locked)
  if (body !== text) replaceFile(file, body)
}

/** The ignore file's text with one fresh lock block at its end; everything outside the block stays. */
export function lockedBody(text: string, locked: readonly string[]): string {
  const lines = withoutBlocks(text.replaceAll('\r\n', '\n').split('\n'))
  while (lines.at(-1) === '') lines.pop()
  if (locked.length > 0) lines.push(LOCK_BEGIN, ...locked, LOCK_END)
  return lines.length > 0 ? `${lines.join('\n')}\n` : ''
}

/** A first mark without an end of its own is an ordinary line. */
function withoutBlocks(lines: readonly string[]): string[] {
  const kept: string[] = []
  for (let at = 0; at < lines.length; at++) {
    const end = lines[at] === LOCK_BEGIN ? endOfBlock(lines, at) : -1
    if (end < 0) kept.push(lines[at] as string)
    else at = end
  }
  return kept
}

function endOfBlock(lines: readonly string[], begin: number): number {
  const next = lines.findIndex((line, at) => at > begin && (line === LOCK_END || line === LOCK_BEGIN))
  return lines[next] === LOCK_END ? next : -1
}
