import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileDiff } from '../../src/vault/history/file-diff.ts'
import { fileAtRevision } from '../../src/vault/history/shadow-cache.ts'
import { isMergeableText } from '../../src/vault/rules/mergeable-text.ts'
import { unifiedDiff } from '../../src/vault/rules/unified-diff.ts'
import { shown } from './answer.ts'
import type { Changed } from './changed-files.ts'

/** What changed in a file from one save to another, or to the file on disk, as other programs take it for a patch. */
export async function textDiff(root: string, file: Changed, from: string, to: string | undefined): Promise<string> {
  const { path, change } = file
  const was = file.from ?? path
  const before = await bytesAt(root, was, from)
  const after = to ? await bytesAt(root, path, to) : onDisk(root, path)
  const names = { from: `a/${shown(was)}`, to: `b/${shown(path)}` }
  const header = [`diff --git ${names.from} ${names.to}`]
  if (file.from) header.push(`rename from ${shown(was)}`, `rename to ${shown(path)}`)
  if (change === 'A') {
    header.push('new file mode 100644')
    names.from = '/dev/null'
  }
  if (change === 'D') {
    header.push('deleted file mode 100644')
    names.to = '/dev/null'
  }
  const above = `${header.join('\n')}\n`
  // Only its header tells of a file that was moved as it was, or that came or went empty.
  if (before.equals(after)) return change === 'M' ? above + (await modeLines(root, path, from, to)) : above
  if (!isMergeableText(before) || !isMergeableText(after)) return `${above}${shown(path)}: not a text, and changed`
  const made = unifiedDiff(before.toString(), after.toString(), names)
  return above + (made ? made.text : `${shown(path)}: too much of it changed to show it line by line`)
}

/** The engine alone knows who may run a file. */
async function modeLines(root: string, path: string, from: string, to: string | undefined): Promise<string> {
  const made = await fileDiff(root, path, from, to)
  return made.ok ? `${made.diff.trimEnd()}\n` : ''
}

/** Empty for a save that lacks the file. */
async function bytesAt(root: string, path: string, save: string): Promise<Buffer> {
  const file = await fileAtRevision(root, path, save)
  // For many small files, reading them at once is several times faster than by way of other threads.
  if (file.ok) return readFileSync(file.path)
  if (file.error === 'not in that version') return Buffer.alloc(0)
  throw new Error(`${shown(path)}: ${file.error}`)
}

function onDisk(root: string, path: string): Buffer {
  try {
    return readFileSync(join(root, path))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return Buffer.alloc(0)
    throw error
  }
}
