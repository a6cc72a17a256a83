import { DOTS_AT_END } from './texts.ts'

/** In bytes, on the disks that take the fewest. */
export const LONGEST_NAME = 255
/** No system opens a longer path. To look for each folder on its way would hold up the whole program. */
export const LONGEST_PATH = 32_767

/** A file's name with this end; the beginning is cut where the whole would be longer than a disk takes. */
export function fittedName(stem: string, end: string): string {
  const letters = [...stem]
  while (letters.length > 1 && Buffer.byteLength(letters.join('') + end) > LONGEST_NAME) letters.pop()
  return letters.join('') + end
}

/** The same for a path, whose folders stay as they are. */
export function fittedPath(path: string, end: string): string {
  const cut = path.lastIndexOf('/') + 1
  return path.slice(0, cut) + fittedName(path.slice(cut), end)
}

/** Whether Windows takes a name, with any ending, for a device and not for a file: `con`, `nul.txt`, `lpt¹ .a`. */
export function isDeviceName(name: string): boolean {
  return /^(?:con|prn|aux|nul|(?:com|lpt)[0-9\u00b9\u00b2\u00b3]) *(?:\.|$)/i.test(name)
}

/**
 * A name as the system that is least strict about names finds it: Windows passes over dots and blanks at the end and all
 * that follows a colon, macOS over letters that show nothing, and both over the difference of capitals.
 */
export function foundName(name: string): string {
  return name
    .replaceAll(/\p{Default_Ignorable_Code_Point}/gu, '')
    .replace(/:.*$/s, '')
    .replace(DOTS_AT_END, '')
    .toLowerCase()
}

/** Programs that keep versions do what files in such a folder say, also for what lies beside it. */
const VERSION_STORE = /^\.(?:git|svn|hg|quarn|kelm)$/

/** A name made into one folder name that every platform takes, and that people read as it is. */
export function safeSegment(name: string): string {
  const segment = name
    .trim()
    .replace(/[<>:"/\\|?*\u0000-\u001f\u007f\u202a-\u202e\u2066-\u2069]+/g, '-')
    .replace(DOTS_AT_END, '')
  return isDeviceName(segment) || VERSION_STORE.test(foundName(segment)) ? `Project ${segment}` : segment || 'Project'
}

const WINDOWS_REFUSES = /[<>:"|?*\\\0-\x1f]|[. ]$/

/** Whether this system can have a file at this path; saves come from systems that allow other names. */
export function canBeHere(path: string, platform = process.platform): boolean {
  if (platform === 'win32')
    return path
      .split('/')
      .every(name => name.length <= LONGEST_NAME && !WINDOWS_REFUSES.test(name) && !isDeviceName(name))
  return path.length * 3 <= LONGEST_NAME || path.split('/').every(name => Buffer.byteLength(name) <= LONGEST_NAME)
}
