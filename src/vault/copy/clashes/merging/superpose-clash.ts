import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { flushToDisk } from '../../../../base/flush-to-disk.ts'
import { fewAtATime, inSteps, pause } from '../../../../base/pause.ts'
import { renameOver } from '../../../../base/replace-file.ts'
import { insideCopy, storedNameProblem } from '../../../../base/stored-path.ts'
import { type CopyStatus, copyStatus } from '../../../engine/copy-status.ts'
import { stageByName, unstageByName } from '../../../engine/stage.ts'
import { lastMakerOf, type Maker, makerOf, selfMaker, unknownMaker } from '../../../history/save-maker.ts'
import { commonAncestor } from '../../../history/saves-apart.ts'
import { neverSharedByName } from '../../../never-share/is-never-shared.ts'
import { withAllKeptHome } from '../../../never-share/keep-never-share.ts'
import { DOT_IGNORE } from '../../../never-share/never-share-list.ts'
import { MANIFEST_FILE, manifestText } from '../../../projects/manifest.ts'
import { projectOf, projectsNow } from '../../../projects/projects-file.ts'
import { joinedNeverShare } from '../../../rules/never-share-rules.ts'
import { SUPERPOSED_FILE, VERSIONS_DIR } from '../../../rules/own-folders.ts'
import { fileStamp, keepAlso, moveInto } from '../../files/put-in-place.ts'
import { dropTmp, tmpIn } from '../../files/scratch.ts'
import { commitRefusal, commitVersion } from '../../saves/commit/commit.ts'
import { numberedSibling, versionPath } from '../beside/free-names.ts'
import { mergeRecords } from '../beside/join-records.ts'
import { stopShowing } from '../beside/shown-version.ts'
import {
  type ClashEntry,
  entryProblem,
  type OtherVersion,
  recordAt,
  type SuperpositionRecord,
  writeSuperposed,
} from '../beside/superposition-record.ts'
import { restoreSwaps } from '../beside/swap.ts'
import { editedSinceMerge } from './conflict-markers.ts'
import {
  type ClashFile,
  noteSidecars,
  otherSave,
  readClashFile,
  removeSidecars,
  type Sidecar,
  sidecarsOf,
} from './waiting-merge.ts'

const FILES_AT_ONCE = 4
/** Nobody but the engine lays anything beside the record of clashes. */
const RECORD_SIDECARS = ['~base', '~mine', '~theirs'].map(side => SUPERPOSED_FILE + side)

/** What came together: this copy's save and the other side's, and the files that both changed. */
type Merging = Pick<CopyStatus, 'here' | 'incoming' | 'vault' | 'clashing'> & {
  /** The save that both sides' files come from, where that is another one than their histories tell. */
  base?: string
}

type SuperposeAnswer = { ok: true; paths: string[] } | { ok: false; error: string }

/**
 * Turns a waiting merge into a superposition: of every clashing file one version stays at its path and the other is set
 * aside, as one save that ends the merge. Where that cannot be done whole, nothing is moved and the clash waits.
 */
export async function superposeClash(root: string, status: Merging): Promise<SuperposeAnswer> {
  const { clashing } = status
  const scratch: string[] = []
  try {
    const sides = await sidesOf(root, status)
    const saves = { here: sides.here.save, other: sides.other.save, base: sides.ancestor }
    const ordinary = clashing.filter(path => path !== SUPERPOSED_FILE)
    const files = await fewAtATime(ordinary, FILES_AT_ONCE, async path => {
      const [file, makers] = await Promise.all([readClashFile(root, path, saves, scratch), makersOf(root, path, sides)])
      return { ...file, makers }
    })
    const stamps = new Map<string, string>()
    const sidecars: Sidecar[] = []
    for (const file of files) {
      await pause()
      stamps.set(file.path, fileStamp(join(root, file.path)))
      if (await editedSinceMerge(root, file))
        throw new Error(`${file.path} was edited here since the merge; the clash waits`)
      sidecars.push(...sidecarsOf(root, file))
    }
    const joined = [...joinedList(root, files, scratch), ...oneName(root, files, scratch)]
    const apart = files.filter(({ path }) => !joined.some(({ to }) => to === path))
    const plan = planSuperposition(root, sides, apart, clashing)
    plan.writes.push(...joined)
    await inSteps(plan.writes, ({ to }) => void insideCopy(root, to, 'a clashing path'))
    const unsaved = leftOutOfSaves(root, plan, clashing)
    if (unsaved) throw new Error(`${unsaved} would be left out of the save that keeps both versions; the clash waits`)
    await flushToDisk(plan.writes.map(({ from }) => from))
    stopShowing(root, plan.paths)
    await withAllKeptHome(root, () => putInPlace(root, plan.writes, stamps, scratch))
    const saveBoth = async () => {
      for (const path of plan.ownFiles.keys()) rmSync(join(root, path), { force: true })
      writeSuperposed(root, plan.record)
      noteSidecars(root, sidecars)
      await saveSuperposition(root, clashing, plan, sides)
      await inSteps(sidecars, sidecar => removeSidecars([sidecar]))
      for (const name of RECORD_SIDECARS) rmSync(join(root, name), { force: true })
      // The joined record may have ended other clashes; and the person goes on seeing their own versions.
      await restoreSwaps(root, undefined, sides.here.save)
    }
    await withAllKeptHome(root, saveBoth)
    return { ok: true, paths: plan.paths }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  } finally {
    await inSteps(scratch, file => dropTmp(file))
  }
}

/** `maker` made the save, which may be another person than who last changed a file in it. */
type Side = { save: string; maker: Maker; record: SuperpositionRecord }

type MadeFile = ClashFile & { makers: { here: Maker; other: Maker } }

type Sides = {
  here: Side
  other: Side
  /** The person as the maker of the versions set aside for them. */
  me: Maker
  /** The other side is the vault's branch: its version wins the path, for everybody. */
  withVault: boolean
  ancestor: string | null
  /** The record that both sides come from. */
  base: SuperpositionRecord
}

async function sidesOf(root: string, status: Merging): Promise<Sides> {
  const { here, vault } = status
  if (!here) throw new Error('the status names no revision for this copy')
  const other = otherSave(status)
  if (!other) throw new Error('the status names no other side to keep')
  const [mine, theirs, ancestor] = await Promise.all([
    sideOf(root, here),
    sideOf(root, other),
    status.base ?? commonAncestor(root, here, other).catch(() => null),
  ])
  const [me, base] = [usable(selfMaker(), { by: 'me' }), await recordAt(root, ancestor)]
  return { here: mine, other: theirs, me, withVault: other === vault, ancestor, base }
}

async function sideOf(root: string, save: string): Promise<Side> {
  const [maker, record] = await Promise.all([makerOf(root, save), recordAt(root, save)])
  return { save, maker: usable(maker, unknownMaker(save)), record }
}

/** Who last changed a file on either side. */
async function makersOf(root: string, path: string, { here, other }: Sides): Promise<MadeFile['makers']> {
  const of = async ({ save, maker }: Side) => usable((await lastMakerOf(root, path, save)) ?? maker, maker)
  const [mine, theirs] = await Promise.all([of(here), of(other)])
  return { here: mine, other: theirs }
}

/** A word such as "con" cannot stand in a file name: the version then carries the word of an unknown maker. */
function usable(maker: Maker, unknown: Maker): Maker {
  return storedNameProblem(maker.by) ? { ...maker, by: unknown.by } : maker
}

type Plan = {
  record: SuperpositionRecord
  /** The ordinary files that are kept in two versions. */
  paths: string[]
  /** Whose versions were set aside, as words. */
  makers: Set<string>
  writes: Write[]
  /** Versions that somebody went on with while the clash was settled: where they lay, and the files that they became. */
  ownFiles: Map<string, string>
}

function planSuperposition(root: string, sides: Sides, files: MadeFile[], clashing: string[]): Plan {
  const taken = new Set<string>()
  const writes: Plan['writes'] = []
  const moves = new Map<string, string>()
  const isVersion = ({ path }: ClashFile) => path.toLowerCase().startsWith(`${VERSIONS_DIR}/`)

  // Both sides may have set a version aside under one name: the other side's then moves next to it.
  for (const { path, here, other } of files.filter(isVersion)) {
    if (here) writes.push({ from: here, to: path })
    if (!other) continue
    const to = here ? numberedSibling(root, path, taken) : path
    taken.add(to.toLowerCase())
    if (to !== path) moves.set(path, to)
    writes.push({ from: other, to })
  }

  const record = mergeRecords(sides.here.record, sides.other.record, { base: sides.base, moves })
  const paths: string[] = []
  const makers = new Set<string>()
  const listed = new Set(Object.values(record.paths).flatMap(entry => entry.versions.map(version => version.at)))
  const ownFiles: Plan['ownFiles'] = new Map()
  for (const write of writes) {
    if (listed.has(write.to)) continue
    const name = write.to.slice(VERSIONS_DIR.length + 1)
    const isTaken = taken.has(name.toLowerCase()) || existsSync(join(root, name))
    const own = isTaken ? numberedSibling(root, name, taken) : name
    taken.add(own.toLowerCase())
    ownFiles.set(write.to, own)
    write.to = own
  }
  for (const file of files.filter(file => !isVersion(file) && (file.here || file.other))) {
    const known = record.paths[file.path]
    const split = splitFile(root, known ? sides : comingFrom(sides, file.path), file, taken)
    const entry: ClashEntry = { ...known, kept: split.kept, versions: [...(known?.versions ?? []), split.version] }
    const problem = entryProblem(file.path, entry)
    if (problem) throw new Error(`${file.path} cannot be kept in two versions: ${problem}`)
    record.paths[file.path] = entry
    writes.push(...split.writes)
    paths.push(file.path)
    makers.add(split.version.by)
  }
  // The record of clashes and the never-share list, which are joined, may be all that clashed.
  const isAllApart = files.length === clashing.length
  if (paths.length === 0 && isAllApart && !files.some(isVersion))
    throw new Error('no clashing file could be read on either side')
  return { record, paths, makers, writes, ownFiles }
}

/** Rules that both sides added to the never-share list hold together: until somebody settled, one side's would not. */
function joinedList(root: string, files: ClashFile[], scratch: string[]): Write[] {
  const list = files.find(({ path }) => path === DOT_IGNORE)
  if (!list?.here || !list.other) return []
  const [base, here, other] = [list.base, list.here, list.other].map(file => (file ? readFileSync(file, 'utf8') : ''))
  const joined = joinedNeverShare(base!, here!, other!)
  return joined === undefined ? [] : [scratchText(root, DOT_IGNORE, joined, scratch)]
}

/** Where both sides gave the project a new name, the cloud has the later one, and so has our record of the project. */
function oneName(root: string, files: ClashFile[], scratch: string[]): Write[] {
  const project = files.some(({ path }) => path === MANIFEST_FILE) && projectOf(projectsNow(), root)
  return project ? [scratchText(root, MANIFEST_FILE, manifestText(project), scratch)] : []
}

function scratchText(root: string, to: string, text: string, scratch: string[]): Write {
  const from = tmpIn(root, 'joined')
  scratch.push(from)
  writeFileSync(from, text)
  return { from, to }
}

/** A clash that both sides settled, each their own way, is open again: its versions come from where they came from then. */
function comingFrom(sides: Sides, path: string): Sides {
  const origin = sides.base.paths[path]?.versions.find(version => version.base)?.base
  return origin ? { ...sides, ancestor: origin } : sides
}

type Split = { kept: ClashEntry['kept']; version: OtherVersion; writes: Plan['writes'] }

/** Which side's version stays at the path, and where the other one goes. */
function splitFile(root: string, sides: Sides, { path, here, other, makers }: MadeFile, taken: Set<string>): Split {
  const { me, withVault } = sides
  const otherStays = !here || (withVault && other !== null)
  const [stays, leaves] = otherStays ? [sides.other, sides.here] : [sides.here, sides.other]
  const [stayer, leaver] = otherStays ? [makers.other, makers.here] : [makers.here, makers.other]
  const [atPath, aside] = otherStays ? [other!, here] : [here!, other]
  const by = aside && otherStays ? me : leaver
  const at = aside && versionPath(root, path, by.by, taken)
  if (at) taken.add(at.toLowerCase())
  const version: OtherVersion = { ...by, save: leaves.save, at }
  if (!at) version.deleted = true
  if (sides.ancestor) version.base = sides.ancestor
  version.against = stays.save
  return {
    kept: { ...stayer, save: stays.save },
    version,
    writes: [{ from: atPath, to: path }, ...(aside && at ? [{ from: aside, to: at }] : [])],
  }
}

/** A new file that the never-share list would keep out of the save, and its version with it. */
function leftOutOfSaves(root: string, plan: Plan, clashing: string[]): string | undefined {
  const made = plan.writes.map(write => write.to).filter(path => !clashing.includes(path))
  const neverShared = neverSharedByName(root)
  if (!existsSync(join(root, SUPERPOSED_FILE))) made.push(SUPERPOSED_FILE)
  return made.find(path => neverShared(path, false))
}

type Write = { from: string; to: string }

/**
 * Moves scratch files, which the disk holds, to their places in the project: all of them or, when somebody wrote to one of
 * the places since `stamps` were taken, none. What has no stamp was no file.
 */
async function putInPlace(
  root: string,
  writes: readonly Write[],
  stamps: ReadonlyMap<string, string>,
  scratch: string[],
): Promise<void> {
  const done: { place: string; was: string | undefined; stamp: string }[] = []
  try {
    for (const { from, to } of writes) {
      await pause()
      const place = join(root, to)
      const seen = stamps.get(to) ?? 'none'
      const was = seen === 'none' ? undefined : tmpIn(root, 'replaced')
      if (was) {
        scratch.push(was)
        keepAlso(place, was)
      }
      if (fileStamp(place) !== seen) throw new Error(`${to} was edited here since the merge; the clash waits`)
      moveInto(from, place, false)
      done.push({ place, was, stamp: fileStamp(place) })
    }
  } catch (error) {
    // What somebody wrote since then stays.
    for (const { place, was } of done.filter(({ place, stamp }) => fileStamp(place) === stamp))
      if (was) renameOver(was, place)
      else rmSync(place, { force: true })
    throw error
  }
}

async function saveSuperposition(root: string, clashing: string[], plan: Plan, sides: Sides): Promise<void> {
  // The engine takes a file off its list only when it was unstaged and then staged by name.
  await unstageByName(root, clashing, { unread: true })
  const written = [...plan.writes.map(write => write.to), ...plan.ownFiles.keys()]
  // Without a clash to keep there may be no record.
  const hasRecord = existsSync(join(root, SUPERPOSED_FILE)) || clashing.includes(SUPERPOSED_FILE)
  const noted = hasRecord ? [...written, SUPERPOSED_FILE] : written
  await stageByName(root, noted, { unread: true })
  const left = (await copyStatus(root)).clashing
  if (left.length > 0) throw new Error(`still clashing after superposing: ${left.slice(0, 5).join(', ')}`)

  const message = messageFor(plan, sides, written)
  const commit = await commitVersion(root, message, { offline: true })
  if (!commit.ok) throw new Error(`the superposition was not saved: ${commitRefusal(commit.out)}`)
}

function messageFor({ paths, makers, ownFiles }: Plan, sides: Sides, written: string[]): string {
  const own =
    ownFiles.size > 0 ? `${[...ownFiles.values()].join(', ')}: written while its clash was settled` : undefined
  if (paths.length === 0 && own) return own
  if (paths.length === 0 && written.includes(DOT_IGNORE)) return 'joined the never-share rules of both sides'
  if (paths.length === 0 && written.includes(MANIFEST_FILE)) return 'one name for the project, which both sides renamed'
  if (paths.length === 0) return 'superposition: both lists of clashes joined'
  const by = sides.withVault ? sides.me.by : [...makers].join(' and ') || sides.other.maker.by
  const [what, beside] = paths.length === 1 ? [paths[0], 'it'] : [`${paths.length} files`, 'them']
  const kept = `superposition: ${what} kept in two versions (${by}'s beside ${beside})`
  return own ? `${kept}; ${own}` : kept
}
