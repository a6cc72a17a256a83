import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { readJsonOr, writeJsonAtomic } from '../../base/json-file.ts'
import { DOT } from '../engine/vault-paths.ts'
import type { TagCall } from './tag-records.ts'

const REFUSED_FILE = 'velloran-tags-refused.json'
const MOST_KEPT = 500
const MOST_NAMED = 20

/** A call that was to land later, and that the vault then refused. */
export type RefusedCall = Pick<TagCall, 'paths' | 'add' | 'remove' | 'saves'> & { at: number; error: string }

/** Keeps the refusal of a call whose caller was told that it waits, until somebody can be told. */
export function noteRefused(root: string, call: TagCall, error: string): void {
  const { paths, add, remove, set = [], saves } = call
  const refused: RefusedCall = {
    at: Date.now(),
    error,
    paths: paths.slice(0, MOST_NAMED),
    add: [...add, ...set],
    remove,
    ...(saves && { saves: saves.slice(0, MOST_NAMED) }),
  }
  const file = fileOf(root)
  mkdirSync(dirname(file), { recursive: true })
  withFileLock(file, () => writeJsonAtomic(file, [...refusedIn(file), refused].slice(-MOST_KEPT)))
}

/** The words of the refusals since a time, which somebody still has to be told of. */
export function refusedSince(root: string, at: number): string[] {
  return refusedIn(fileOf(root)).flatMap(refused => (refused.at >= at ? [refused.error] : []))
}

/** The refusals that nobody was told of yet; they are told once. */
export function takeRefusedCalls(root: string): RefusedCall[] {
  const file = fileOf(root)
  if (!existsSync(file)) return []
  let refused: RefusedCall[] = []
  withFileLock(file, () => {
    refused = refusedIn(file)
    rmSync(file, { force: true })
  })
  return refused
}

/** The same in a sentence, when there are any. */
export function takeRefusedWords(root: string): string | undefined {
  const refused = takeRefusedCalls(root)
  if (refused.length === 0) return undefined
  const said = refused.map(({ add, remove, paths, saves = [], error }) => {
    const words = [...add, ...remove.map(word => `-${word}`)].join(', ') || 'a change'
    return `${words} on ${[...paths, ...saves].join(', ') || 'a colour'} (${error})`
  })
  return `earlier changes of tags that waited were refused by the vault: ${said.join('; ')}`
}

function refusedIn(file: string): RefusedCall[] {
  const kept = readJsonOr<unknown>(file, [])
  return Array.isArray(kept) ? (kept as RefusedCall[]) : []
}

function fileOf(root: string): string {
  return join(resolve(root), DOT, REFUSED_FILE)
}
