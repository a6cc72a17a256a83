import { sep } from 'node:path'
import { SLASHES_AT_END } from '../../base/texts.ts'
import { type KelmOptions, kelm } from './kelm.ts'
import type { KelmResult } from './kelm-result.ts'
import { remoteGoneWords } from './output/why-stopped.ts'

/** What the engine tells of a copy: where it stands, what is staged, and a merge that waits for its save. */
export type CopyStatus = KelmResult & {
  repository?: string
  branch?: string
  /** The save that the copy stands on. */
  here?: string
  /** The vault's newest save of the branch, as this copy knows it, or as the vault just said when asked online. */
  vault?: string
  /** The paths staged for the next save, both sides of a move. */
  staged: string[]
  mergeWaits: boolean
  /** The save on the other side of the waiting merge. */
  incoming?: string
  /** Files that the waiting merge could not bring together. */
  clashing: string[]
}

export async function copyStatus(root: string, options: KelmOptions = {}): Promise<CopyStatus> {
  return statusIn(await kelm(root, ['status'], { offline: true, ...options }))
}

export function statusIn(run: KelmResult): CopyStatus {
  const { out } = run
  const found = (words: RegExp) => words.exec(out)?.[1]
  const save = (words: RegExp) => found(words)?.toLowerCase()
  return {
    ...run,
    repository: save(/Repository\W+([0-9a-f]{8,})/i),
    branch: found(/^On branch (\S+)/m),
    here: save(/^On branch .*? revision\s+\d+\s*->\s*([0-9a-f]{64})/im),
    vault: save(/^Remote revision\s+\d+\s*->\s*([0-9a-f]{8,})/im),
    staged: stagedEntries(out),
    // Branches and files may be called anything, so these words count only where a line begins.
    mergeWaits: /^(?:\s|\x1b\[[\d;]*m)*(?:Pending merge|Changes in conflict)/im.test(out),
    incoming: save(/Pending merge, incoming revision\s+([0-9a-f]{64})/i),
    clashing: clashingFiles(out),
  }
}

/** How the engine says that nothing can be read of a copy's history any more. */
export const HISTORY_DAMAGED = 'the history in the .quarn folder of this copy is damaged'

export async function isHistoryDamaged(root: string): Promise<boolean> {
  const { ok, out } = await copyStatus(root)
  return !ok && out.includes(HISTORY_DAMAGED)
}

/** Whether the engine says that the project is gone from the vault. */
export async function remoteBranchGone(root: string): Promise<boolean> {
  const { out, branch } = await copyStatus(root, { offline: false })
  // Another branch than main that the vault lacks was never pushed: that says nothing of the project.
  const ownBranchOnly = /remote branch does not exist/i.test(out) && branch !== 'main'
  return remoteGoneWords(out) && !ownBranchOnly
}

const CLASHING = /^[MAD]\s+(.+?)\s*\([MAD]\)!?\s*$/

function clashingFiles(out: string): string[] {
  const lines = out.split(/\r?\n/)
  const heading = lines.findIndex(line => /^Changes in conflict:/i.test(line))
  const files: string[] = []
  for (const line of heading < 0 ? [] : lines.slice(heading + 1)) {
    const file = CLASHING.exec(line)?.[1]
    if (!file) break
    files.push(file.trim())
  }
  return files
}

const STAGED = 'Changes staged for commit:'

const HEADING = /^(Changes|Untracked) .*:$/

const ENTRY = /^[A-Za-z?]{1,2}\s(.+)$/

const COLOUR = /\x1b\[[\d;]*m/g

/** The paths staged for the next save, both sides of a move. */
export function stagedEntries(statusOutput: string): string[] {
  return stagedLines(statusOutput).flatMap(line => {
    const path = ENTRY.exec(line)?.[1]
    return path === undefined ? [] : [path.replace(SLASHES_AT_END, '')]
  })
}

export function isStagedEntry(line: string): boolean {
  return ENTRY.test(line)
}

/** The added and modified files staged for the next save. */
export function stagedFiles(statusOutput: string): string[] {
  return stagedLines(statusOutput).flatMap(line => stagedFileIn(line) ?? [])
}

/** The added or modified file that a line of the staged section names. */
export function stagedFileIn(line: string): string | undefined {
  return /^[AM] (.*[^/])$/.exec(line)?.[1]
}

/** The added path that a line of the staged section names. */
export function addedInStatus(line: string): { path: string; folder: boolean } | null {
  const named = /^A (.+?)(?:\s*\(M\))?$/.exec(line.replace(COLOUR, ''))?.[1]
  if (named === undefined) return null
  const added = named.replaceAll(sep, '/')
  return { path: added.replace(SLASHES_AT_END, ''), folder: added.endsWith('/') }
}

/** The changed file that a line of the staged section names. */
export function changedInStatus(line: string): string | undefined {
  return /^M (.+)$/.exec(line.replace(COLOUR, ''))?.[1]?.replaceAll(sep, '/')
}

/** A file's name as the engine's status prints it. */
export function asPrinted(path: string): string {
  return path.replace(/[\r\n]+/g, ' ').replace(COLOUR, '')
}

/** Tells for each line of the engine's status, as they come, whether it stands in the list of staged files. */
export function stagedSection(): (line: string) => boolean {
  let inside = false
  return line => {
    const text = line.replace(COLOUR, '')
    const heading = HEADING.test(text)
    if (heading) inside = text === STAGED
    return inside && !heading
  }
}

function stagedLines(statusOutput: string): string[] {
  return statusOutput.split(/\r?\n/).filter(stagedSection())
}
