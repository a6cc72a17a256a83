import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { readJsonOr, writeJsonAtomic } from '../../base/json-file.ts'
import { type AgentAuthor, threadAuthor } from '../../install/agent-names.ts'
import { accountInForce } from '../cloud/credential.ts'
import { DOT } from '../engine/vault-paths.ts'
import { neverSharedTest } from '../never-share/is-never-shared.ts'
import type { TagCall } from './tag-records.ts'

const REFUSED_FILE = 'velloran-tags-refused.json'
const MOST_KEPT = 500
const MOST_NAMED = 20

/** A call that was to land later, and that the vault then refused. */
type RefusedCall = Pick<TagCall, 'paths' | 'add' | 'remove' | 'saves'> & {
  at: number
  error: string
  /** Who made it, and is to be told. */
  writer: string
}
/** A call with the account that made it. */
type MadeCall = TagCall & { account?: string | undefined }

/** Keeps the refusal of a call whose caller was told that it waits, until they can be told. */
export function noteRefused(root: string, call: MadeCall, error: string): void {
  const { paths, add, remove, set = [], saves, account = accountInForce(), agent } = call
  const refused: RefusedCall = {
    at: Date.now(),
    error,
    writer: writerOf(account, agent),
    paths: paths.slice(0, MOST_NAMED),
    add: [...add, ...set],
    remove,
    ...(saves && { saves: saves.slice(0, MOST_NAMED) }),
  }
  const file = fileOf(root)
  mkdirSync(dirname(file), { recursive: true })
  withFileLock(file, () => writeJsonAtomic(file, [...refusedIn(file), refused].slice(-MOST_KEPT)))
}

/** The same of files that the vault does not have: not all of them will come there. */
export function noteMissing(root: string, call: MadeCall): void {
  for (const [why, paths] of missingBy(root, call.paths)) noteRefused(root, { ...call, paths }, why)
}

/** The files that the vault does not have, by the reason why. */
export function missingBy(root: string, paths: string[]): Map<string, string[]> {
  const isNeverShared = neverSharedTest(root)
  const reasons = new Map<string, string[]>()
  for (const path of paths) {
    const why = isNeverShared(path, false) ? 'never shared' : 'not on the vault yet'
    reasons.set(why, [...(reasons.get(why) ?? []), path])
  }
  return reasons
}

/** The words of the refusals since a time, which somebody still has to be told of. */
export function refusedSince(root: string, at: number): string[] {
  return refusedIn(fileOf(root)).flatMap(refused => (refused.at >= at ? [refused.error] : []))
}

/** The refusals that whoever asks was not told of yet; they are told once. */
export function takeRefusedCalls(root: string): RefusedCall[] {
  const file = fileOf(root)
  if (!existsSync(file)) return []
  const author = threadAuthor()
  const asks = writerOf(accountInForce(), author.by === 'agent' ? author.agent : undefined)
  let taken: RefusedCall[] = []
  withFileLock(file, () => {
    const refused = refusedIn(file)
    taken = refused.filter(({ writer = asks }) => writer === asks)
    const others = refused.filter(call => !taken.includes(call))
    if (others.length === 0) rmSync(file, { force: true })
    else if (taken.length > 0) writeJsonAtomic(file, others)
  })
  return taken
}

/** An AI agent is told of its own calls, and the person of theirs. */
function writerOf(account: string, agent: TagCall['agent']): string {
  const { client = '', session = '' } = (agent ?? {}) as Partial<AgentAuthor>
  return [account, client, session].join(' ')
}

/** The same in a sentence, when there are any. */
export function takeRefusedWords(root: string): string | undefined {
  const refused = takeRefusedCalls(root)
  if (refused.length === 0) return undefined
  const said = refused.map(({ add, remove, paths, saves = [], error }) => {
    const words = [...add, ...remove.map(word => `-${word}`)].join(', ') || 'a change'
    const places = [...paths, ...saves].join(', ')
    return `${words}${places && ` on ${places}`} (${error})`
  })
  return `earlier changes of tags that waited did not land: ${said.join('; ')}`
}

function refusedIn(file: string): RefusedCall[] {
  const kept = readJsonOr<unknown>(file, [])
  return Array.isArray(kept) ? (kept as RefusedCall[]) : []
}

function fileOf(root: string): string {
  return join(resolve(root), DOT, REFUSED_FILE)
}
