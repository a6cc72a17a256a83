/** A path as the project names it: with "/" between its parts, in place of the separator given, and none around them. */
export function pathInProject(path: string, separator = '\\'): string {
  return path.replaceAll(separator, '/').replace(/^(?:\.?\/+)+|(?<!\/)\/+$/g, '')
}

/** Whether a path names something below a folder, and nothing by way of "." or "..". */
export function isPlainPath(path: string): boolean {
  return path !== '' && !path.split('/').some(segment => segment === '.' || segment === '..')
}
