import type { Stats } from 'node:fs'
import { foldersAbove } from '../../src/base/files-and-folders.ts'
import { isErased } from '../store/erased.ts'
import { compareLists, EMPTY_LIST, type FileChange, type FileEntry, fileAt } from '../store/file-lists.ts'
import { olderFiles } from '../store/older-files.ts'
import { hasPiece, measureFile } from '../store/pieces.ts'
import { holds, type Save } from '../store/saves.ts'
import { type ContentRules, inView } from './content-rules.ts'
import type { Copy } from './copy.ts'
import { entryAt, fileOnDisk, hashOnDisk, isOtherProject } from './disk/disk-files.ts'
import { executableAt, isMarked } from './disk/file-mode.ts'
import { LOOK, scan } from './disk/scan.ts'
import { isAsSeen, type SeenFolder, seenFolder } from './disk/seen.ts'
import type { Replacement } from './disk/write-files.ts'
import { broughtFiles, filledLinks } from './filled-links.ts'
import { leftOut } from './left-out.ts'
import { localChanges } from './output/failure.ts'

/** What has to happen on disk for the working files to become another save's. */
export type Plan = { files: Replacement[]; edited: Edited[] }
/** An unsaved edit that lies in the way; `incoming` is undefined where the other save has no file. */
type Edited = { path: string; incoming: number | undefined; here?: string | undefined }

/** From one save's files to another's, past the person's edits: those are listed, and stay. */
export function planMove(
  copy: Copy,
  rules: ContentRules,
  from: Save | undefined,
  to: Save | undefined,
  mayBeOlder: boolean,
): Plan {
  const [before, after] = [from?.files ?? EMPTY_LIST, to?.files ?? EMPTY_LIST]
  const changes = []
  for (const change of compareLists(copy.store, before, after)) if (inView(rules, change.path)) changes.push(change)
  const planned = new Set(changes.map(change => change.path))
  for (const change of leftOutChanges(copy, rules, after)) if (!planned.has(change.path)) changes.push(change)
  const plan = planChanges(copy, changes)
  const older =
    mayBeOlder && from && to && plan.edited.length > 0 ? olderHere(copy, rules, plan.edited, from, to) : new Map()
  if (older.size === 0) return plan
  const gone = [...older.keys()].flatMap(path =>
    planned.has(path) ? [] : [{ path, before: undefined, after: undefined }],
  )
  return planChanges(
    copy,
    [...changes, ...gone].map(change => ({ ...change, before: older.get(change.path) ?? change.before })),
  )
}

/**
 * Files here that are as a save on the way to the newer one held them: no edits, but newer files beside an older history, as after
 * a backup was put back. With one of them, others may lie here only because they were deleted since.
 */
function olderHere(copy: Copy, rules: ContentRules, edited: Edited[], from: Save, to: Save): Map<string, FileEntry> {
  const { store } = copy
  const here = new Map<string, FileEntry>()
  if (!holds(store, to.id, from.id)) return here
  const older = olderFiles(store, to, from)
  const note = (path: string, hash: string) => here.set(path, { hash, id: '', size: 0 })
  for (const { path, here } of edited) if (here !== undefined && older.has(path, here)) note(path, here)
  if (here.size === 0) return here
  for (const { path, hash } of older.all()) {
    const isSaved = [from, to].some(save => fileAt(store, save.files, path))
    if (!isSaved && inView(rules, path) && hashOnDisk(copy, path) === hash) note(path, hash)
  }
  return here
}

/** What the disk could not hold may have room now, and what the vault had lost may have come. */
export function leftOutChanges(copy: Copy, rules: ContentRules, files: string): FileChange[] {
  return [...rules.leftOut.keys()].flatMap(path => {
    const file = inView(rules, path) ? fileAt(copy.store, files, path) : undefined
    return file && hasPiece(copy.store, file.hash) ? [{ path, before: file, after: file }] : []
  })
}

export function planChanges(
  copy: Copy,
  changes: Iterable<{ path: string; before: FileEntry | undefined; after: FileEntry | undefined }>,
): Plan {
  const plan: Plan = { files: [], edited: [] }
  const lookAt = diskReader(copy)
  const notHere = leftOut(copy.store)
  const brought = broughtFiles(copy)
  for (const { path, before: saved, after } of changes) {
    const looked = fileOnDisk(copy, path)
    const here = looked && lookAt(path, looked)
    // Nobody deleted a file that is missing for want of its text.
    const isErasedHere = !looked && saved !== undefined && isErased(copy.store, saved.hash)
    const known = notHere.has(path) ? atItsPlace(saved, notHere.get(path)) : (saved ?? brought(path, here))
    const before = isErasedHere ? undefined : known
    const executable = markToBe(copy, looked, before, after)
    if (here === after?.hash && (!looked || executableAt(copy, looked, executable) === executable)) continue
    if (here !== before?.hash && here !== after?.hash) {
      plan.edited.push({ path, incoming: after?.size, here })
      continue
    }
    plan.files.push({
      ...writing(path, after),
      executable,
      was: here ? { hash: here, executable: isMarked(looked!) } : null,
      looked: looked ?? null,
    })
  }
  plan.files.push(...broughtOnTheWay(copy, plan.files))
  const gone = new Set(plan.files.filter(file => file.hash === undefined).map(file => file.path))
  const isBlocked = wayBlocked(copy, gone)
  const blocked = plan.files.filter(file => file.hash !== undefined && isBlocked(file.path))
  for (const { path, size } of blocked) plan.edited.push({ path, incoming: size })
  if (blocked.length > 0) plan.files = plan.files.filter(file => !blocked.includes(file))
  return plan
}

/** Files that another project brought where this one has a folder of that name: they give way, too. */
function broughtOnTheWay(copy: Copy, files: Replacement[]): Replacement[] {
  const linked = Object.keys(filledLinks(copy)).map(folder => `${folder}/`)
  if (linked.length === 0) return []
  const brought = broughtFiles(copy)
  const found = new Map<string, Replacement>()
  for (const { path, hash } of files) {
    const link = hash && linked.find(folder => path.startsWith(folder))
    for (const folder of link ? foldersAbove(path) : []) {
      const looked = found.has(folder) ? undefined : fileOnDisk(copy, folder)
      const here = looked && hashOnDisk(copy, folder)
      if (!here || !brought(folder, here)) continue
      found.set(folder, { ...writing(folder, undefined), was: { hash: here, executable: isMarked(looked) }, looked })
    }
  }
  return [...found.values()]
}

/** What a file that is left out has in its place: an older version, or nothing. */
function atItsPlace(saved: FileEntry | undefined, shows: string | null | undefined): FileEntry | undefined {
  return saved && shows ? { ...saved, hash: shows } : undefined
}

/** Whether a file can be run once the other save's is in its place. A mark that the person changed stays. */
function markToBe(
  copy: Copy,
  looked: Stats | undefined,
  before: FileEntry | undefined,
  after: FileEntry | undefined,
): boolean {
  const saved = before?.executable === true
  const now = before && looked ? executableAt(copy, looked, saved) === true : saved
  return now === saved ? after?.executable === true : now
}

function writing(
  path: string,
  file: FileEntry | undefined,
): Pick<Replacement, 'path' | 'hash' | 'size' | 'executable'> {
  return { path, hash: file?.hash, size: file?.size ?? 0, executable: file?.executable }
}

/** Whether something that is not of this project, such as a link to elsewhere, lies at a path or on the way to it. */
function wayBlocked(copy: Copy, gone: Set<string>): (path: string) => boolean {
  const known = new Map<string, boolean>([['', false]])
  const isInTheWay = (path: string, isFolder: boolean) => {
    const stats = entryAt(copy, path)
    if (!stats) return false
    if (stats.isDirectory()) return isOtherProject(copy, path)
    return !stats.isFile() || (isFolder && !gone.has(path))
  }
  const isFolderBlocked = (folder: string): boolean => {
    let blocked = known.get(folder)
    if (blocked === undefined) {
      blocked = isFolderBlocked(folder.slice(0, Math.max(0, folder.lastIndexOf('/')))) || isInTheWay(folder, true)
      known.set(folder, blocked)
    }
    return blocked
  }
  return path => isFolderBlocked(path.slice(0, Math.max(0, path.lastIndexOf('/')))) || isInTheWay(path, false)
}

/** Reads what files hold, and reads none again that looks as it did when it was last read. */
function diskReader(copy: Copy): (path: string, stats: Stats) => string {
  let folder: string | undefined
  let seen: SeenFolder = new Map()
  return (path, stats) => {
    const cut = Math.max(0, path.lastIndexOf('/'))
    if (path.slice(0, cut) !== folder) {
      folder = path.slice(0, cut)
      seen = seenFolder(copy.store, folder)
    }
    const known = seen.get(path.slice(cut && cut + 1))
    return known && isAsSeen(stats, known) ? known[4] : measureFile(`${copy.folder}/${path}`, stats.size).hash
  }
}

/**
 * The working files become exactly those of a save, whatever lies on disk. New files that neither the working save nor
 * the other one holds go too when `clean`, and otherwise where they lie in the way.
 */
export function planReset(copy: Copy, rules: ContentRules, from: string, to: string, clean: boolean): Replacement[] {
  const all =
    rules.leftOut.size > 0 ? { ...rules, text: `all of ${rules.text}`, leftOut: new Map<string, null>() } : rules
  const { changes: found, otherProjects } = scan(copy, all, to, [''], LOOK, false)
  const changes = found.filter(({ path }) => !otherProjects.some(folder => path.startsWith(`${folder}/`)))
  const spelled = (path: string) => (copy.diskNames ? path.toLowerCase() : path)
  const coming = new Set(changes.flatMap(({ path, before }) => (before ? [spelled(path)] : [])))
  const isInTheWay = (path: string) =>
    spelled(path)
      .split('/')
      .some((_, at, names) => coming.has(names.slice(0, at).join('/'))) ||
    (copy.diskNames !== undefined && coming.has(spelled(path)))
  const files: Replacement[] = []
  for (const { path, before, after } of changes) {
    if (!before && !clean && !fileAt(copy.store, from, path) && !isInTheWay(path)) continue
    files.push({ ...writing(path, before), was: after ? kept(copy, after) : null })
  }
  return [...files, ...givenAway(copy, rules, from, to)]
}

/** The working save's files in folders that other projects fill now: those come to an empty place. */
function givenAway(copy: Copy, { notOurs }: ContentRules, from: string, to: string): Replacement[] {
  if (notOurs.size === 0) return []
  const isGiven = (path: string) => [...notOurs].some(folder => path.startsWith(`${folder}/`))
  const files: Replacement[] = []
  for (const { path, before, after } of compareLists(copy.store, from, to))
    if (before && !after && isGiven(path) && hashOnDisk(copy, path) === before.hash)
      files.push({ ...writing(path, undefined), was: kept(copy, { executable: undefined, ...before }) })
  return files
}

/** Makes a path what a save has there, whatever the disk holds; nothing when it is that already. */
export function restoring(copy: Copy, path: string, file: FileEntry | undefined): Replacement[] {
  const hash = hashOnDisk(copy, path)
  const stats = hash === undefined ? undefined : entryAt(copy, path)
  const executable = file?.executable === true
  if (hash === file?.hash && (!stats || executableAt(copy, stats, executable) === executable)) return []
  const was = hash && stats ? kept(copy, { hash, executable: isMarked(stats) }) : null
  return [{ ...writing(path, file), was }]
}

/** What lies on disk, as far as the store could put it back. */
function kept(copy: Copy, file: { hash: string; executable: boolean | undefined }): Replacement['was'] {
  return hasPiece(copy.store, file.hash) ? { hash: file.hash, executable: file.executable === true } : undefined
}

export function stopAtEdits(edited: Edited[]): void {
  if (edited.length > 0) throw localChanges(edited)
}
