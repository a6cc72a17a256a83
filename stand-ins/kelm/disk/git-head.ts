import { closeSync, openSync, readSync } from 'node:fs'
import { foundName } from '../../../src/base/file-names.ts'

const BEGINNING = 40

export function mayBeGitHead(path: string): boolean {
  return foundName(path.slice(path.lastIndexOf('/') + 1)) === 'head'
}

/** By a file HEAD git takes any folder for a repository of its own, and runs the commands that its `config` names. */
export function isGitHead(path: string, file: string): boolean {
  if (!mayBeGitHead(path)) return false
  const bytes = Buffer.alloc(BEGINNING)
  const open = openSync(file, 'r')
  try {
    return /^(?:ref:|[0-9a-f]{40})/i.test(bytes.toString('latin1', 0, readSync(open, bytes)))
  } finally {
    closeSync(open)
  }
}
