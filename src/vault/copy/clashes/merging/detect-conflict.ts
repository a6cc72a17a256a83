import { copyStatus } from '../../../engine/copy-status.ts'
import { isPublished } from '../../../projects/projects-file.ts'
import { noteStatus, type ProjectRuntime } from '../../../turns/runtime.ts'
import { superposeClash } from './superpose-clash.ts'

/** A merge that waits for the person. The engine may name no file of it. */
export type WaitingClash = { found: 'waiting'; files: string[]; words: string }

/** What an engine merge left behind. */
export type Clash =
  | { found: 'none' }
  /** Both versions of these files are kept now. There are none when only the two lists of clashes clashed. */
  | { found: 'kept'; paths: string[] }
  | WaitingClash

/** Looks for a clash that an engine merge left, and keeps it side by side when it can be. */
export async function detectConflict(root: string, runtime: ProjectRuntime): Promise<Clash> {
  const clash = await lookForClash(root)
  noteClash(runtime, clash)
  return clash
}

/** How the refusal ends while a merge waits. */
export const BOTH_CHANGED = 'changed here and on the other side'

async function lookForClash(root: string): Promise<Clash> {
  const status = await copyStatus(root, { offline: !isPublished(root) })
  const files = status.clashing
  if (!status.mergeWaits) return { found: 'none' }
  if (files.length > 0) {
    const superposed = await superposeClash(root, status)
    if (superposed.ok) return { found: 'kept', paths: superposed.paths }
    console.warn(`[superposition] ${root}: ${superposed.error}`)
  }
  const what = files.length === 1 ? files[0] : `${files.length || 'some'} files`
  return { found: 'waiting', files, words: `${what} ${BOTH_CHANGED}` }
}

export function noteClash(runtime: ProjectRuntime, clash: Clash): void {
  if (clash.found === 'kept') {
    runtime.superposed = clash.paths
    delete runtime.conflictFiles
  } else if (clash.found === 'waiting') {
    noteStatus(runtime, 'conflict', clash.words)
    runtime.conflictFiles = clash.files
  }
}
