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

/** Pictures that a browser draws by itself. A drawing can be made to take it for ever, and the window with it. */
const DRAWN = /\.(png|jpe?g|gif|webp|avif|bmp)$/i
/** With those that Velloran draws for it. */
const PICTURE = /\.(png|jpe?g|gif|webp|avif|svg|bmp|tiff?)$/i

/** What a browser may be able to play. */
const FILM = /\.(mp4|m4v|webm|mov|mkv)$/i
const SOUND = /\.(mp3|m4a|aac|ogg|opus|wav|flac)$/i

export const isDrawn = (path: string): boolean => DRAWN.test(path)
export const isPicture = (path: string): boolean => PICTURE.test(path)
export const isPdf = (path: string): boolean => /\.pdf$/i.test(path)
export const isFilm = (path: string): boolean => FILM.test(path)
export const isPlayed = (path: string): boolean => FILM.test(path) || SOUND.test(path)
/** Texts for reading; all others are set in letters of equal width. */
export const isProse = (path: string): boolean => /(^|[/\\])[^.]+$|\.(md|txt|text|markdown|rst|org|tex)$/i.test(path)

/** "was Beach.jpg" of a file that was renamed, "was in photos" of one that was moved. */
export function formerly(path: string, from: string | undefined): string | undefined {
  if (!from || from === path) return undefined
  return nameOf(from) === nameOf(path)
    ? `was in ${folderOf(from) || 'the project’s own folder'}`
    : `was ${nameOf(from)}`
}

const COUNTED = new Intl.Collator('en', { numeric: true })
const SORTED_MOST = 10_000

/** As people count: "Scan 2" before "Scan 10". Very many stay as they are, for the page stands still meanwhile. */
export function asCounted<T>(items: readonly T[], nameOf: (item: T) => string): T[] {
  if (items.length > SORTED_MOST) return [...items]
  return [...items].sort((a, b) => COUNTED.compare(nameOf(a), nameOf(b)))
}
