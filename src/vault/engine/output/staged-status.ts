import { sep } from 'node:path'
import { foldersAbove } from '../../../base/folders-above.ts'
import { SLASHES_AT_END } from '../../../base/text-ends.ts'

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

/** A file's name as the engine's status prints it. */
export function asPrinted(path: string): string {
  return path.replace(/[\r\n]+/g, ' ').replace(COLOUR, '')
}

/** Tells whether a path is one of those named, lies below one, or holds one. */
export function underNamed(names: readonly string[]): (path: string) => boolean {
  const named = new Set(names)
  if (named.has('') || named.has('.')) return () => true
  const holding = new Set(names.flatMap(foldersAbove))
  return path => named.has(path) || holding.has(path) || foldersAbove(path).some(folder => named.has(folder))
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
