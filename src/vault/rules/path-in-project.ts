import { foldersAbove } from '../../base/files-and-folders.ts'

/** A path as the project names it: with "/" between its parts, in place of the separator given, and none around them. */
export function pathInProject(path: string, separator = '\\'): string {
  return path.replaceAll(separator, '/').replace(/^(?:\.?\/+)+|(?<!\/)\/+$/g, '')
}

/** Whether a path is this one, or lies below it. */
export function isWithin(path: string, folder: string): boolean {
  return path === folder || path.startsWith(`${folder}/`)
}

/** Whether a path names something below a folder, and nothing by way of "." or "..". */
export function isPlainPath(path: string): boolean {
  return path !== '' && !path.split('/').some(segment => segment === '.' || segment === '..')
}

/** Tells whether a path is one of those named, lies below one, or holds one. */
export function underNamed(names: readonly string[]): (path: string) => boolean {
  const named = new Set(names)
  if (named.has('') || named.has('.')) return () => true
  const holding = new Set(names.flatMap(foldersAbove))
  return path => named.has(path) || holding.has(path) || foldersAbove(path).some(folder => named.has(folder))
}
