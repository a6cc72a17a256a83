import { join } from 'node:path'
import { fittedName } from '../../../../base/file-names.ts'
import { fileSha256, sameBytes } from '../../../../base/file-sha256.ts'
import { lstatAt } from '../../../../base/files-and-folders.ts'
import { VERSIONS_DIR } from '../../../rules/own-folders.ts'

/**
 * A free place next to a file for a copy of another version of it. `copies` are the copies beside it with their
 * digests: one that was not edited since may be written again. So may one that is as `text`, which whoever was killed left.
 */
export function besidePath(
  root: string,
  path: string,
  word: string,
  copies: Record<string, string>,
  taken: Set<string>,
  text?: string,
): string {
  const isLeft = (place: string) => text !== undefined && sameBytes(place, text)
  return besideName(root, path, word, taken, copy => {
    const place = join(root, copy)
    return isLeft(place) || (copies[copy] !== undefined && fileSha256(place) === copies[copy])
  })
}

/** The same, where `ours` are the copies that may be written over, and `taken` holds lower-cased paths given out already. */
export function besideNameFor(
  root: string,
  path: string,
  who: string,
  ours: readonly string[] = [],
  taken: ReadonlySet<string> = new Set(),
): string {
  return besideName(root, path, who, taken, copy => ours.includes(copy))
}

function besideName(
  root: string,
  path: string,
  who: string,
  taken: ReadonlySet<string>,
  mayGo: (copy: string) => boolean,
): string {
  const { dir, stem, ext } = nameParts(path)
  const isUsable = (candidate: string) => !lies(join(root, candidate)) || mayGo(candidate)
  return firstFree(dir, stem, `~${who}`, ext, one => !taken.has(one.toLowerCase()) && isUsable(one))
}

/** A free place in the versions folder for `by`'s version of a file. `taken` holds lower-cased paths. */
export function versionPath(root: string, path: string, by: string, taken: Set<string>): string {
  const { dir, stem, ext } = nameParts(path)
  return firstFree(`${VERSIONS_DIR}/${dir}`, stem, `~${by}`, ext, free(root, taken))
}

/** The first free `<stem>-2<ext>`, `-3`, ... next to a file. */
export function numberedSibling(root: string, path: string, taken: Set<string>): string {
  const { dir, stem, ext } = nameParts(path)
  return firstFree(dir, stem, '', ext, free(root, taken), 2)
}

/** The first free name for an edited copy that becomes a file of the person's own. */
export function keptPath(root: string, copy: string): string {
  const { dir, stem, ext } = nameParts(copy)
  return firstFree(dir, stem, '~kept', ext, free(root, new Set()))
}

function firstFree(
  dir: string,
  stem: string,
  mark: string,
  ext: string,
  usable: (candidate: string) => boolean,
  from = 1,
): string {
  for (let number = from; ; number++) {
    const candidate = dir + fittedName(stem, `${mark}${number === 1 ? '' : `-${number}`}${ext}`)
    if (usable(candidate)) return candidate
  }
}

function free(root: string, taken: Set<string>): (candidate: string) => boolean {
  return candidate => !taken.has(candidate.toLowerCase()) && !lies(join(root, candidate))
}

/** A dangling link lies there too: writing to it would write elsewhere. */
function lies(path: string): boolean {
  return lstatAt(path) !== undefined
}

/** A name that only begins with a dot has no extension. `dir` ends with its separator. */
function nameParts(path: string): { dir: string; stem: string; ext: string } {
  const slash = path.lastIndexOf('/') + 1
  const dot = path.lastIndexOf('.')
  const cut = dot > slash ? dot : path.length
  return { dir: path.slice(0, slash), stem: path.slice(slash, cut), ext: path.slice(cut) }
}
