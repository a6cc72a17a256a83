import { resolve } from 'node:path'

const VALUE_FLAGS = new Set(['--identity', '--identity-token', '--access-token', '--log-level'])

const CHANGING = ['commit', 'sync', 'push', 'pull', 'stage', 'unstage', 'reset', 'clone', 'restore', 'revert']
const HISTORY_DIRTYING = new Set([...CHANGING, 'dirty'])
const DISK_WRITING = new Set([...CHANGING, 'merge', 'branch', 'file'])
/** What verbs that write otherwise only read with these: a full drive must not make a file's history look empty. */
const READING = new Set(['branch list', 'file info', 'file history', 'file hash', 'file read', 'file dump'])

/** Where the engine's verb stands among the arguments, or -1. */
export function verbIndex(args: readonly string[]): number {
  for (let at = 0; at < args.length; at++) {
    const arg = args[at]!
    if (VALUE_FLAGS.has(arg)) at++
    else if (!arg.startsWith('-')) return at
  }
  return -1
}

export type Verb = { verb: string; sub: string }

/** The verb and the word after it; both empty when there are none. */
export function verbOf(args: readonly string[]): Verb {
  const at = verbIndex(args)
  return at < 0 ? { verb: '', sub: '' } : { verb: args[at]!, sub: args[at + 1] ?? '' }
}

/** A run that can change what a copy's history reads answer. */
export function movesHistory({ verb, sub }: Verb): boolean {
  return HISTORY_DIRTYING.has(verb) || (verb === 'branch' && sub !== 'list')
}

/** A run that may need much room on the drive. */
export function writesDisk({ verb, sub }: Verb): boolean {
  return DISK_WRITING.has(verb) && !READING.has(`${verb} ${sub}`)
}

/** A run that puts other files of the history into the copy. */
export function movesFiles({ verb, sub }: Verb): boolean {
  return verb === 'sync' || (verb === 'branch' && (sub === 'switch' || sub === 'merge'))
}

/** A run that takes files into a save. */
export function makesSaves({ verb }: Verb): boolean {
  return verb === 'stage' || verb === 'commit'
}

/** A run that can merge two lines of saves. */
export function merges({ verb, sub }: Verb): boolean {
  return verb === 'sync' || (verb === 'branch' && sub === 'merge')
}

/** The folder that a clone writes, or nothing when the arguments are no clone's. */
export function cloneDestination(cwd: string, args: readonly string[]): string | undefined {
  const at = verbIndex(args)
  if (args[at] !== 'clone') return undefined
  const folder = args.slice(at + 1).filter(arg => !arg.startsWith('-'))[1]
  return folder === undefined ? undefined : resolve(cwd, folder)
}
