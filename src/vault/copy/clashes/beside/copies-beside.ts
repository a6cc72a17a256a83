import { existsSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fittedName } from '../../../../base/file-names.ts'
import { fileSha256 } from '../../../../base/file-sha256.ts'
import { dropEmptyFolders, lstatAt } from '../../../../base/files-and-folders.ts'
import { recordsWith } from '../../../../base/json-of.ts'
import { notesIn } from '../../../../base/process-notes.ts'
import { insideCopy, savedPlace } from '../../../../base/stored-path.ts'
import { commonAncestor } from '../../../history/saves-apart.ts'
import { IN_HAND } from '../../../rules/own-folders.ts'
import { noteForTurn } from '../../../turns/left-behind.ts'
import { fileAt } from '../../files/file-at.ts'
import { copyInto, dropTmp, moveInto, tmpIn } from '../../files/scratch.ts'
import { fileStamp, replaceUnedited, savedHere } from '../../files/unsaved-edits.ts'
import { type ClashEntry, type OtherVersion, VERSIONS_DIR } from './superposition-record.ts'
import { type KeptCopy, readSwaps, type SwapsRecord, writeSwaps } from './swaps-record.ts'

/**
 * A copy beside a file, with the digest by which an edit of it is noticed later. Text that no save holds yet has an
 * empty one: such a copy counts as edited, since it may soon be the only place where that text lies.
 */
type Copy = { path: string; digest: string }

type Source = { file: string; digest: string }

/** Lays a copy of one version next to its file, to compare them side by side. */
export async function layBeside(root: string, path: string, version: OtherVersion | undefined): Promise<string> {
  if (!version?.at) throw new Error(`no other version of ${path} to bring in beside it`)
  return layCopy(root, path, version.by, await sourceIn(root, version.at), new Set()).path
}

/** Lays a copy of every other version next to a file, and of the text they all came from. */
export async function layAllBeside(
  root: string,
  path: string,
  entry: ClashEntry,
): Promise<{ besides: string[]; original: string | null }> {
  const sources: { by: string; from: Source }[] = []
  for (const { at, by } of entry.versions) if (at) sources.push({ by, from: await sourceIn(root, at) })
  const original = await originalOf(root, path, entry)
  const taken = new Set<string>()
  const laid: Copy[] = []
  try {
    for (const { by, from } of sources) laid.push(layCopy(root, path, by, from, taken))
    const first =
      original && layCopy(root, path, 'original', { file: original, digest: fileSha256(original) ?? '' }, taken)
    if (first) laid.push(first)
    if (laid.length === 0) throw new Error(`no other version of ${path} to bring in beside it`)
    return { besides: laid.map(copy => copy.path), original: first ? first.path : null }
  } catch (error) {
    for (const copy of laid) rmSync(insideCopy(root, copy.path, 'a copy beside it'), { force: true })
    throw error
  } finally {
    if (original) dropTmp(original)
  }
}

/** The file as it was before the two sides parted, in a scratch file; null when there is none or it can't be read. */
async function originalOf(root: string, path: string, { kept, versions }: ClashEntry): Promise<string | null> {
  const first = versions[0]
  const save =
    versions.find(version => version.base)?.base ?? (first ? await commonAncestor(root, kept.save, first.save) : null)
  if (!save) return null
  const scratch = tmpIn(root, 'original')
  if ((await fileAt(root, path, save, scratch)) === 'written') return scratch
  dropTmp(scratch)
  return null
}

/** Where a set-aside version lies. Throws when it doesn't. */
export function asideFile(root: string, place: string): string {
  const file = insideCopy(root, place, "a set-aside version's place")
  if (!existsSync(file)) throw new Error(`the set-aside version ${place} is missing here: sync, then try again`)
  return file
}

async function sourceIn(root: string, place: string): Promise<Source> {
  const file = asideFile(root, place)
  const digest = fileSha256(file) ?? ''
  return { file, digest: (await savedHere(root, place)) ? digest : '' }
}

function layCopy(root: string, path: string, word: string, from: Source, taken: Set<string>): Copy {
  const copy = besidePath(root, path, word, readSwaps(root).paths[path]?.besideHash ?? {}, taken)
  taken.add(copy.toLowerCase())
  const place = insideCopy(root, copy, 'a copy beside it')
  // First on record: a save would send what lies there unknown.
  noteCopy(root, path, { path: copy, digest: from.digest })
  copyInto(root, from.file, place)
  return { path: copy, digest: from.digest }
}

function noteCopy(root: string, path: string, copy: Copy): void {
  const swaps = readSwaps(root)
  const swap = swaps.paths[path] ?? {}
  swaps.paths[path] = {
    ...swap,
    beside: [...new Set([...(swap.beside ?? []), copy.path])],
    besideHash: { ...swap.besideHash, [copy.path]: copy.digest },
  }
  writeSwaps(root, swaps)
}

/**
 * A copy beside a file whose clash is over: deleted when it still has the digest it was written with, else kept as a
 * file of the person's own. Answers where it lies now, if anywhere. The caller writes `swaps`.
 */
export function dropBesideCopy(
  root: string,
  copy: string,
  digest: string | undefined,
  of: string,
  swaps: SwapsRecord,
): string | null {
  const file = placeInside(root, copy)
  if (!file || !existsSync(file)) return null
  const seen = fileStamp(file)
  const isOurs = digest !== undefined && fileSha256(file) === digest
  if (!isOurs || !replaceUnedited(root, null, file, seen)) return keepOrLeave(root, copy, of, swaps)
  dropEmptyFolders(root, dirname(file))
  return null
}

/** Keeps an edited file as the person's own, or leaves it where it is. */
export function keepOrLeave(root: string, edited: string, of: string, swaps: SwapsRecord): string {
  try {
    return keepAsOwn(root, edited, of, swaps, `${of} was settled`)
  } catch (error) {
    console.warn(`[superposition] ${root}: ${(error as Error).message}; left as it is`)
    return edited
  }
}

/**
 * Gives a file with edits made here a name of the person's own, held out of saves until they save it by name. Throws
 * when it can't, so that nothing is written over it.
 */
export function keepAsOwn(root: string, edited: string, of: string, swaps: SwapsRecord, because: string): string {
  const path = keptPath(root, of)
  noteKept(root, { path, from: edited, of, at: Date.now() })
  try {
    renameSync(savedPlace(root, edited), savedPlace(root, path))
  } catch (error) {
    throw new Error(`${edited} holds edits made here and could not be kept as ${path} (${(error as Error).message})`)
  }
  swaps.kept = [...(swaps.kept ?? []), { path, from: edited, of, at: Date.now() }]
  console.warn(
    `[superposition] ${root}: ${edited} was edited here; ${because}, so it is kept as ${path}, a file of your own`,
  )
  return path
}

const KEPT = 'kept-copy'

/** Notes a copy before it is kept: whoever keeps several writes their record at the end, and a save would send them. */
export function noteKept(root: string, copy: KeptCopy): void {
  noteForTurn(root, KEPT, copy)
}

/** Puts copies on record whose keeper was killed before. */
export function recordKept(root: string): void {
  for (const { what, isLeft, end } of notesIn(root, IN_HAND, KEPT)) {
    if (!isLeft) continue
    const [copy] = recordsWith<KeptCopy>([what], 'path', 'from', 'of')
    const swaps = readSwaps(root)
    const isKnown = swaps.kept?.some(({ path }) => path === copy?.path)
    if (copy && !isKnown) writeSwaps(root, { ...swaps, kept: [...(swaps.kept ?? []), copy] })
    end()
  }
}

/** Kept copies that a save named are ordinary files from then on. */
export function releaseKept(root: string, paths: readonly string[]): void {
  const named = new Set(paths.map(path => path.replaceAll('\\', '/').toLowerCase()))
  const swaps = readSwaps(root)
  const kept = swaps.kept?.filter(copy => !named.has(copy.path.toLowerCase())) ?? []
  if (kept.length < (swaps.kept?.length ?? 0)) writeSwaps(root, { ...swaps, kept })
}

/** Nothing for a place out of the copy: this computer's record of clashes may have come with a folder that somebody sent. */
export function placeInside(root: string, copy: string): string | null {
  try {
    return insideCopy(root, copy, 'a copy beside it')
  } catch {
    return null
  }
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

/**
 * Keeps a text that a file held before next to it, as "notes.md.before-partial-save": no save takes it until somebody saves it
 * by name. An earlier one that lies there may be all that is left of somebody's text, and stays.
 */
export function keepTextBefore(root: string, text: string, of: string, what: string): string {
  const beside = `${of}.before-${what}`
  const path = lies(join(root, beside)) ? numberedSibling(root, beside, new Set()) : beside
  const kept = { path, from: of, of, at: Date.now() }
  noteKept(root, kept)
  moveInto(text, join(root, path))
  const swaps = readSwaps(root)
  writeSwaps(root, { ...swaps, kept: [...(swaps.kept ?? []), kept] })
  return path
}

/**
 * A free place next to a file for a copy of another version of it. `copies` are the copies beside it with their
 * digests: one that was not edited since may be written again.
 */
export function besidePath(
  root: string,
  path: string,
  word: string,
  copies: Record<string, string>,
  taken: Set<string>,
): string {
  const unedited = Object.keys(copies).filter(copy => fileSha256(join(root, copy)) === copies[copy])
  return besideNameFor(root, path, word, unedited, taken)
}

/** The same, where `ours` are the copies that may be written over, and `taken` holds lower-cased paths given out already. */
export function besideNameFor(
  root: string,
  path: string,
  who: string,
  ours: readonly string[] = [],
  taken: ReadonlySet<string> = new Set(),
): string {
  const { dir, stem, ext } = nameParts(path)
  const isUsable = (candidate: string) => ours.includes(candidate) || !lies(join(root, candidate))
  return firstFree(dir, stem, `~${who}`, ext, one => !taken.has(one.toLowerCase()) && isUsable(one))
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
