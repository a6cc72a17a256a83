import { ACTIONS_DIR, type ActionDefinition } from './action-types.ts'

/** Why a definition can't name this path; nothing when it can. */
export function pathProblem(path: string, written: boolean): string | null {
  if (path.trim() === '') return 'an empty path'
  if (path.includes('\\')) return `"${path}": use forward slashes`
  if (/^(?:\/|[A-Za-z]:)/.test(path))
    return `"${path}": a path is relative to the project's folder, with no leading slash or drive`
  const parts = path.split('/')
  if (parts.includes('..')) return `"${path}": a path cannot leave the project (..)`
  // "./.velloran" and, where letter case doesn't count, ".Velloran" are the same folder.
  const first = parts.find(part => part !== '' && part !== '.')?.toLowerCase()
  if (first === '.quarn') return `"${path}": .quarn is the engine's own folder and no action reads or writes it`
  if (written && first === '.velloran')
    return `"${path}": an action cannot write under .velloran (its own definition, the project's rules); name the folder its results go to`
  return null
}

/** What a run's working copy holds: the whole project, or the folders that the action names. */
export type RunView = { whole: boolean; roots: string[]; keep: { path: string; dir?: true }[] }

export function runView(def: ActionDefinition): RunView {
  const roots = inputRoots(def)
  const whole = roots.includes('')
  // A root may be a folder or a single file: the view names it as both.
  return { whole, roots, keep: whole ? [] : roots.flatMap(path => [{ path, dir: true as const }, { path }]) }
}

/** The fixed folders of what the action reads and writes, none inside another; one empty text for the whole project. */
export function inputRoots(def: ActionDefinition): string[] {
  const nodes = [...new Set(runReadPatterns(def).map(nodeOf))].sort()
  if (nodes.includes('')) return ['']
  return nodes.filter(node => !nodes.some(other => node.startsWith(`${other}/`)))
}

function runReadPatterns(def: ActionDefinition): string[] {
  return [...new Set([...def.needs.read, ...def.needs.write, `${ACTIONS_DIR}/**`])]
}

/** The folder before a pattern's first wildcard; empty when it begins with one. */
export function nodeOf(pattern: string): string {
  const parts = pattern
    .replaceAll('\\', '/')
    .split('/')
    .filter(part => part !== '' && part !== '.')
  const wild = parts.findIndex(part => /[*?]/.test(part))
  return (wild < 0 ? parts : parts.slice(0, wild)).join('/')
}
