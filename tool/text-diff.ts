import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileAtRevision } from '../src/vault/history/shadow-cache.ts'
import { isMergeableText } from '../src/vault/rules/mergeable-text.ts'
import { unifiedDiff } from '../src/vault/rules/unified-diff.ts'
import { shown } from './answer.ts'

/** What changed in a file from one save to another, or to the file on disk. */
export async function textDiff(root: string, path: string, from: string, to: string | undefined): Promise<string> {
  const before = await bytesAt(root, path, from)
  const after = to ? await bytesAt(root, path, to) : onDisk(root, path)
  const name = shown(path)
  if (!isMergeableText(before) || !isMergeableText(after)) return `${name}: not a text, and changed`
  const names = { from: `a/${name}`, to: `b/${name}` }
  const made = unifiedDiff(before.toString(), after.toString(), names)
  return made ? made.text : `${name}: too much of it changed to show it line by line`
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
