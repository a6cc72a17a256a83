import { resolve } from 'node:path'
import { verbIndex } from './verbs.ts'

/** The folder that a clone writes, or nothing when the arguments are no clone's. */
export function cloneDestination(cwd: string, args: readonly string[]): string | undefined {
  const at = verbIndex(args)
  if (args[at] !== 'clone') return undefined
  const folder = args.slice(at + 1).filter(arg => !arg.startsWith('-'))[1]
  return folder === undefined ? undefined : resolve(cwd, folder)
}
