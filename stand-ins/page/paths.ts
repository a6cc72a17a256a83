// Paths as the page has them: inside a project with "/", on the disk as the system writes them.

/**
 * The last name of a path, to be read. A mark in it that turns the direction of letters would show a program as a document:
 * "fdp.exe" as "exe.pdf".
 */
export const nameOf = (path: string): string =>
  path
    .replace(/(?<![/\\])[/\\]+$/, '')
    .replace(/^.*[/\\]/s, '')
    .replace(/[\u202a-\u202e\u2066-\u2069]/g, '')

/** The folder that holds it; empty at the top. */
export const folderOf = (path: string): string => path.slice(0, Math.max(0, path.search(/[/\\][^/\\]*$/)))

export function onDisk(folder: string, inside: string): string {
  const mark = folder.includes('\\') ? '\\' : '/'
  return inside === '' ? folder : folder.replace(/(?<![/\\])[/\\]+$/, '') + mark + inside.replaceAll('/', mark)
}

/** The path inside the folder, or nothing for one that lies elsewhere. */
export function insideOf(folder: string, path: string): string | undefined {
  const [outer, whole] = [folder, path].map(text => text.replaceAll('\\', '/').replace(/(?<!\/)\/+$/, '')) as [
    string,
    string,
  ]
  if (whole === outer) return ''
  return whole.startsWith(`${outer}/`) ? whole.slice(outer.length + 1) : undefined
}

/** Velloran's own notes change and travel with the saves, and are nobody's files. */
export const isNote = (path: string): boolean =>
  /^\.(velloran\/(superposed$|versions\/)|velloran\.json$|quarnignore$)/.test(path)

/** "was Beach.jpg" of a file that was renamed, "was in photos" of one that was moved. */
export function formerly(path: string, from: string | undefined): string | undefined {
  if (!from || from === path) return undefined
  return nameOf(from) === nameOf(path)
    ? `was in ${folderOf(from) || 'the project’s own folder'}`
    : `was ${nameOf(from)}`
}

/** "called birds.md": where a file went that somebody looks for by its former name. */
export const sinceThen = (path: string, to: string): string =>
  nameOf(to) === nameOf(path) ? `in ${folderOf(to) || 'the project’s own folder'}` : `called ${nameOf(to)}`
