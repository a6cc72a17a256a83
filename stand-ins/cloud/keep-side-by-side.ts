import { fittedName } from '../../src/base/file-names.ts'
import { byPath, type ClashRecord, RECORD, readRecord, type Version } from '../store/clash-record.ts'
import type { Store } from '../store/database.ts'
import { isErased } from '../store/erased.ts'
import { type FileEntry, fileAt, folderAt } from '../store/file-lists.ts'
import { hashOf, newId } from '../store/hashes.ts'
import { fileAndFolder, type Merge } from '../store/merge-saves.ts'
import { hasPiece, keepBytes, PieceDamaged } from '../store/pieces.ts'
import { metadataOf, type Save } from '../store/saves.ts'

const VERSIONS = '.velloran/versions/'

/**
 * Turns the clashes of a merge into files of the project: the branch's version stays at the path, the pushed one is set
 * aside beside the record that names both, as every copy of the project reads it.
 */
export function keepSideBySide(store: Store, { base, mine: kept, theirs: other, merged }: Merge): void {
  const before = readRecord(store, base)
  const record = joinRecords(before, wholeRecord(store, kept), wholeRecord(store, other))
  const taken = (path: string) => merged.edits.get(path) !== undefined || fileAt(store, kept.files, path) !== undefined
  for (const { path, mine, theirs } of merged.clashes) {
    if (path === RECORD || (!mine && !theirs)) continue
    const aside = mine ?? theirs
    if (path.startsWith(VERSIONS) && !(mine && theirs) && aside && !isListed(record, path)) {
      // Somebody went on in their version while another settled its clash: it becomes a file of its own.
      merged.edits.set(path, undefined)
      merged.edits.set(freePath(path.slice(VERSIONS.length), taken), { ...aside, id: newId() })
      continue
    }
    // A clash that both sides settled, each their own way, has the origin that it had.
    const settled = record.paths[path] ? undefined : before.paths[path]
    const origin = settled?.versions.find(version => version.base)?.base ?? base?.id
    const entry = (record.paths[path] ??= { kept: { ...makerOf(kept), save: kept.id }, versions: [] })
    const version = {
      ...makerOf(mine ? other : kept),
      save: mine ? other.id : kept.id,
      ...(origin ? { base: origin } : {}),
    }
    const against = mine ? kept.id : other.id
    if (mine && theirs) {
      const at = versionPath(path, version.by, taken)
      merged.edits.set(at, { ...theirs, id: newId() })
      entry.versions.push({ ...version, at, against })
    } else {
      if (theirs) {
        merged.edits.set(path, theirs)
        entry.kept = { ...makerOf(other), save: other.id }
      }
      entry.versions.push({ ...version, at: null, deleted: true, against })
    }
  }
  merged.edits.set(RECORD, recordFile(store, record, fileAt(store, kept.files, RECORD)))
}

/** A record whose text is lost is no empty one: all clashes would end with it. */
function wholeRecord(store: Store, save: Save): ClashRecord {
  const hash = fileAt(store, save.files, RECORD)?.hash
  if (hash !== undefined && !hasPiece(store, hash) && !isErased(store, hash)) throw new PieceDamaged(hash)
  return readRecord(store, save)
}

function isListed({ paths }: ClashRecord, place: string): boolean {
  return Object.values(paths).some(({ versions }) => versions.some(({ at }) => at === place))
}

function freePath(path: string, taken: (path: string) => boolean): string {
  return taken(path) ? firstFree(path, '', taken) : path
}

function joinRecords(base: ClashRecord, a: ClashRecord, b: ClashRecord): ClashRecord {
  const settled = [...new Set([...(a.settled ?? []), ...(b.settled ?? [])])].slice(-500)
  const paths = byPath(b.paths, a.paths)
  for (const [path, { kept }] of Object.entries(paths)) {
    const known = new Set<string>()
    const versions = [...openStill(path, a, b, base), ...openStill(path, b, a, base)].filter(({ save, at, by }) => {
      const key = `${save}|${at}|${by}`
      return !known.has(key) && known.add(key)
    })
    if (versions.length > 0) paths[path] = { kept, versions }
    else delete paths[path]
  }
  return { ...b, ...a, paths, ...(settled.length > 0 ? { settled } : {}) }
}

/**
 * A file's versions in one record that the other did not settle. Files that clashed in one merge share a key, and so do
 * clashes of one save in several merges: only who knew of a clash has settled it.
 */
function openStill(path: string, record: ClashRecord, other: ClashRecord, base: ClashRecord): Version[] {
  const keyOf = ({ save, by }: Version) => `${save}|${by}`
  const lists = ({ paths }: ClashRecord, version: Version) =>
    paths[path]?.versions.some(one => keyOf(one) === keyOf(version)) === true
  const { settled = [] } = other
  const knew = (version: Version) => lists(base, version) || settled.some(key => key.startsWith(`${version.against}|`))
  const isSettled = (version: Version) => settled.includes(keyOf(version)) && !lists(other, version) && knew(version)
  return (record.paths[path]?.versions ?? []).filter(version => !isSettled(version))
}

function recordFile(store: Store, record: ClashRecord, before: FileEntry | undefined): FileEntry {
  const bytes = Buffer.from(`${JSON.stringify(record, null, 2)}\n`)
  return { hash: keepBytes(store, bytes), id: before?.id ?? newId(), size: bytes.length }
}

function versionPath(path: string, by: string, taken: (path: string) => boolean): string {
  if (path.startsWith(VERSIONS)) return firstFree(path, '', taken)
  return firstFree(VERSIONS + path, `~${by}`, taken)
}

/** The path itself with the mark before its ending, and a number when that is taken. */
function firstFree(path: string, mark: string, taken: (path: string) => boolean): string {
  const name = path.slice(path.lastIndexOf('/') + 1)
  const dot = name.lastIndexOf('.')
  const end = dot > 0 ? name.slice(dot) : ''
  const folder = path.slice(0, path.length - name.length)
  const stem = name.slice(0, name.length - end.length)
  for (let count = mark === '' ? 2 : 1; ; count++) {
    const candidate = folder + fittedName(stem, `${mark}${count === 1 ? '' : `-${count}`}${end}`)
    if (!taken(candidate)) return candidate
  }
}

/** A short word for the person who made a save, and the id by which their own copies know them. */
function makerOf(save: Save): { by: string; whoId?: string } {
  const author = String(metadataOf(save, 'created-by') ?? '').trim()
  const address = /<([^>]*)>/.exec(author)?.[1]?.toLowerCase()
  const clean = (text = '') => text.toLowerCase().replace(/[^a-z0-9-]/g, '')
  const word = clean(author.split('<')[0]?.trim().split(/\s+/)[0])
  const seed = address ? `email:${address}` : word && `name:${author.toLowerCase()}`
  if (!seed) return { by: `save-${save.id.slice(0, 8)}` }
  const by = (address ? `${word || 'someone'}-${clean(address).slice(0, 4)}` : word).slice(0, 32)
  return { by, whoId: hashOf(seed).slice(0, 16) }
}

/**
 * Where one side has a file and the other a folder of the same name, the pushed one gets a free name beside it: a push
 * that was accepted can no longer be refused.
 */
export function makeRoom(store: Store, { mine, theirs, merged }: Merge): void {
  const { edits } = merged
  const isTaken = (path: string) => {
    const isEdited = [...edits.keys()].some(edited => edited === path || edited.startsWith(`${path}/`))
    return isEdited || fileAt(store, mine.files, path) !== undefined || folderAt(store, mine.files, path) !== undefined
  }
  for (let path = merged.blocked; path !== undefined; path = fileAndFolder(store, mine.files, merged)) {
    const inTheWay = path
    const free = firstFree(path, `~${makerOf(theirs).by}`, isTaken)
    const isMoved = (at: string) => at === inTheWay || at.startsWith(`${inTheWay}/`)
    const pushed = [...edits, ...merged.clashes.map(clash => [clash.path, clash.theirs] as const)]
    for (const [at, file] of pushed) {
      if (!file || !isMoved(at)) continue
      edits.delete(at)
      edits.set(free + at.slice(path.length), file)
    }
    merged.clashes = merged.clashes.filter(clash => !clash.theirs || !isMoved(clash.path))
  }
  merged.blocked = undefined
}
