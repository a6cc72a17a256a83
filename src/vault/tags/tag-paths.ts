import { resolve, sep } from 'node:path'
import { SLASHES_AT_END } from '../../base/texts.ts'
import { localFiles } from '../never-share/local-walk.ts'

/** The paths of every file below a folder, "" for the whole project. */
export type Walk = (folder: string) => readonly string[]

const WILD = /[*?]/

/** A path as projects name it, without its empty and "." parts. Elsewhere than on Windows, names may hold a backslash. */
export function normalTagPath(path: string): string {
  return path
    .replaceAll(sep, '/')
    .split('/')
    .filter(part => part !== '' && part !== '.')
    .join('/')
}

/** The paths that a person's targets stand for in a project, and the patterns that match none of its files. */
export async function expandTagTargets(root: string, patterns: readonly string[]): Promise<ExpandedPaths> {
  const files = patterns.some(pattern => WILD.test(pattern)) ? await localFiles(resolve(root))() : []
  return expandPaths(patterns, () => files)
}

type ExpandedPaths = { paths: string[]; unmatched: string[] }

export function expandPaths(patterns: readonly string[], walk: Walk): ExpandedPaths {
  const paths = new Map<string, string>()
  const unmatched: string[] = []
  for (const pattern of patterns) {
    const path = pattern.replaceAll(sep, '/').replace(/^\.\//, '').replace(SLASHES_AT_END, '')
    const found = WILD.test(path) ? walk('').filter(globTest(path)) : [path]
    if (found.length === 0) unmatched.push(pattern)
    for (const one of found) if (one !== '' && !paths.has(one.toLowerCase())) paths.set(one.toLowerCase(), one)
  }
  return { paths: [...paths.values()], unmatched }
}

/** Tests whole paths, whatever their letter case: `**` spans folders, `*` and `?` stay within one name. */
export function globTest(pattern: string): (path: string) => boolean {
  const source = pattern.replaceAll(sep, '/').replace(/^\.\//, '').toLowerCase()
  const matcher = new RegExp(`^${wildSource(source)}$`, 'su')
  return path => matcher.test(path.toLowerCase())
}

function wildSource(pattern: string): string {
  return pattern.replace(/\*\*\/|\*\*|\*|\?|[^*?]+/g, part => {
    if (part === '**/') return '(?:[^/]+/)*'
    if (part === '**') return '.*'
    if (part === '*') return '[^/]*'
    return part === '?' ? '[^/]' : part.replace(/[\\^$.+()[\]{}|]/g, '\\$&')
  })
}

/** Tests the names of paths: a plain text lies in them, one with wildcards is their end from the start of a part. */
export function nameTest(name: string | undefined): ((path: string) => boolean) | null {
  if (!name) return null
  const wanted = name.toLowerCase()
  if (!WILD.test(wanted)) return path => path.toLowerCase().includes(wanted)
  const matcher = new RegExp(`(?:^|/)${wildSource(wanted.replace(/\*+/g, '*'))}$`, 'su')
  return path => matcher.test(path.toLowerCase())
}
