import { isAbsolute, relative, resolve, sep } from 'node:path'
import { canBeHere, foundName, isDeviceName } from './file-names.ts'
import { realOf } from './real-of.ts'
import { Refusal } from './refused.ts'

const PATH_MAX = 4096
const NAME_MAX = 255
const CONTROL = /[\u0000-\u001f\u007f]/
/** Windows knows a folder by a short name, too. */
const VERSION_CONTROL = /^(?:\.(?:git|svn|hg)|(?:git|svn|hg)~\d)$/

/** A path or name that a record of the project stores and that nothing may be written or removed at. */
export class RecordPathError extends Refusal {
  constructor(what: string, value: unknown, why: string) {
    const shown = JSON.stringify(String(value).slice(0, 200))
    super(
      `${what} ${shown} is refused: ${why}. A record of the project named a path outside it, so nothing was written or removed there`,
      'unsafe_record_path',
    )
    this.name = 'RecordPathError'
  }
}

/** The absolute path of a stored path inside the project's folder; throws `RecordPathError` for any that leaves it. */
export function insideCopy(root: string, stored: unknown, what = 'a path'): string {
  const problem = storedPathProblem(stored)
  if (problem) throw new RecordPathError(what, stored, problem)
  return savedPlace(root, stored as string, what)
}

/**
 * The same for the path of a saved file, which may have any name that this machine's disk takes. None is written into the
 * folder of a version-control program: with a `.git` of somebody else's making, git would run that person's commands.
 */
export function savedPlace(root: string, path: string, what = 'a path'): string {
  if (path.split(/[\\/]/).some(name => VERSION_CONTROL.test(foundName(name))))
    throw new RecordPathError(what, path, 'a version-control program keeps its own there')
  const base = resolve(root)
  const target = resolve(base, ...path.split('/'))
  // Windows would write `ab:c` into a part of `ab` that nobody sees, `a:b` to another drive, and `aux` to a device.
  if (target !== base && !path.split('/').includes('..') && !canBeHere(path))
    throw new Refusal(`this computer can have no file named ${path}`)
  if (!isAtOrBelow(base, target)) throw new RecordPathError(what, path, "it resolves outside the project's folder")
  if (!isAtOrBelow(realOf(base), realOf(target)))
    throw new RecordPathError(what, path, 'a folder on its way is a link to somewhere outside the project')
  return target
}

/** Why a stored path is refused, or undefined. */
export function storedPathProblem(value: unknown): string | undefined {
  if (typeof value !== 'string') return 'it is not a path'
  if (value === '') return 'it is empty'
  if (value.length > PATH_MAX) return 'it is too long'
  if (CONTROL.test(value)) return 'it holds a control character'
  if (value.includes('\\')) return 'it holds a backslash'
  if (value.startsWith('/')) return 'it is absolute'
  if (/^[a-z]:/i.test(value)) return 'it names a drive'
  const problem = firstOf(value.split('/'), partProblem)
  return problem && `it holds ${problem}`
}

/** Why a stored single name is refused, or undefined. */
export function storedNameProblem(value: unknown): string | undefined {
  if (typeof value !== 'string' || value === '') return 'it is not a name'
  if (value.length > NAME_MAX) return 'it is too long'
  if (CONTROL.test(value)) return 'it holds a control character'
  if (/[/\\]/.test(value)) return 'it holds a separator'
  return partProblem(value)
}

/** Whether `target` is `root` or lies below it, both absolute. */
function isAtOrBelow(root: string, target: string): boolean {
  const way = relative(root, target)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

function partProblem(part: string): string | undefined {
  if (part === '') return 'an empty part (two separators together)'
  if (part === '.' || part === '..') return `a "${part}" part`
  if (isDeviceName(part)) return `a part Windows reserves ("${part}")`
  if (/[. ]$/.test(part)) return `a part ending in a dot or a space ("${part}")`
  if (part.includes(':')) return `a colon ("${part}")`
  return undefined
}

function firstOf(parts: string[], problem: (part: string) => string | undefined): string | undefined {
  for (const part of parts) {
    const found = problem(part)
    if (found) return found
  }
  return undefined
}
