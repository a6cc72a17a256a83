import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { MIB } from '../../src/base/sizes.ts'
import { statAt } from '../../src/base/stat-at.ts'
import { isMergeableText, textOfBytes } from '../../src/base/text-of-bytes.ts'
import { fileAtRevision, fileDiff } from '../../src/vault/read-verbs.ts'
import { unifiedDiff } from '../../src/vault/rules/unified-diff.ts'
import { shown } from './answer.ts'
import type { Changed } from './changed-files.ts'

/** What changed in a file from one save to another, or to the file on disk, as other programs take it for a patch. */
export async function textDiff(root: string, file: Changed, from: string, to: string | undefined): Promise<string> {
  const { path, change } = file
  const was = file.from ?? path
  const before = await fileAt(root, was, from)
  const after = to ? await fileAt(root, path, to) : onDisk(root, path)
  const names = { from: `a/${shown(was)}`, to: `b/${shown(path)}` }
  const header = [`diff --git ${names.from} ${names.to}`]
  if (file.from) header.push(`rename from ${shown(was)}`, `rename to ${shown(path)}`)
  if (change === 'A') {
    header.push(`new file mode ${after.mode}`)
    names.from = '/dev/null'
  }
  if (change === 'D') {
    header.push(`deleted file mode ${before.mode}`)
    names.to = '/dev/null'
  }
  const isSame = !!before.bytes && !!after.bytes?.equals(before.bytes)
  const mayDiffer = before.mode !== after.mode || (isSame && change === 'M')
  const modes = mayDiffer && change !== 'A' && change !== 'D' ? await modeLines(root, path, from, to) : ''
  const above = `${header.join('\n')}\n${modes}`
  // Only its header tells of a file that was moved as it was, or that came or went empty.
  if (isSame) return above
  if (!before.bytes || !after.bytes) return `${above}${shown(path)}: too large to show line by line`
  const [one, other] = [textIn(before.bytes), textIn(after.bytes)]
  if (one === undefined || other === undefined)
    return `${above}${shown(path)}: not a text, and ${WORDS[change] ?? 'changed'}`
  if (one === other) return `${above}${shown(path)}: the same text, with its letters stored in another way`
  const made = await unifiedDiff(one, other, names)
  return above + (made ? made.text : `${shown(path)}: too much of it changed to show it line by line`)
}

/** Nothing for what is no text. That of older encodings is shown, though nothing merges it. */
function textIn(bytes: Buffer): string | undefined {
  if (isMergeableText(bytes)) return bytes.toString()
  const text = bytes.length > OLDER_MOST ? '\0' : textOfBytes(bytes)
  return /[\0-\x08\x0e-\x1a]/.test(text) ? undefined : text
}

const OLDER_MOST = 8 * MIB

/** Whether a file became a program, or is one no more. The engine alone knows, as some disks mark every file. */
async function modeLines(root: string, path: string, from: string, to: string | undefined): Promise<string> {
  const made = await fileDiff(root, path, from, to)
  return (made.ok && made.diff.match(/^old mode \d+\nnew mode \d+\n/m)?.[0]) || ''
}

const WORDS: Record<string, string> = { A: 'new', D: 'deleted' }

/** Without `bytes` it is larger than what fits into one text. */
type Side = { bytes?: Buffer; mode: '100644' | '100755' }

const TEXT_MOST = 256 * MIB

const NO_FILE: Side = { bytes: Buffer.alloc(0), mode: '100644' }

/** Empty for a save that lacks the file. */
async function fileAt(root: string, path: string, save: string): Promise<Side> {
  const file = await fileAtRevision(root, path, save)
  if (file.ok) return read(file.path)
  if (file.error === 'not in that version') return NO_FILE
  throw new Error(`${shown(path)}: ${file.error}`)
}

/** A pipe in its place is no file, and reading it would not end. */
function onDisk(root: string, path: string): Side {
  const file = join(root, path)
  return statAt(file)?.isFile() ? read(file) : NO_FILE
}

/** For many small files, reading them at once is several times faster than by way of other threads. */
function read(file: string): Side {
  const { size, mode } = statSync(file)
  return { ...(size <= TEXT_MOST && { bytes: readFileSync(file) }), mode: mode & 0o100 ? '100755' : '100644' }
}
