import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { neverSharedByName } from '../../../never-share/is-never-shared.ts'
import { DOT_IGNORE } from '../../../never-share/never-share-list.ts'
import { MANIFEST_FILE, manifestText } from '../../../projects/manifest.ts'
import { projectOf, projectsNow } from '../../../projects/projects-file.ts'
import { joinedNeverShare } from '../../../rules/never-share-rules.ts'
import { SUPERPOSED_FILE, VERSIONS_DIR } from '../../../rules/own-folders.ts'
import { tmpIn } from '../../files/scratch.ts'
import { numberedSibling, versionPath } from '../beside/free-names.ts'
import { mergeRecords } from '../beside/join-records.ts'
import {
  type ClashEntry,
  entryProblem,
  type OtherVersion,
  type SuperpositionRecord,
} from '../beside/superposition-record.ts'
import type { MadeFile, Sides } from './merge-sides.ts'
import type { ClashFile } from './waiting-merge.ts'

/** Of every clashing file, what stays at its path and where the other version goes. `scratch` takes up the files made. */
export function planSuperposition(
  root: string,
  sides: Sides,
  clashing: MadeFile[],
  { hasRecord, scratch }: { hasRecord: boolean; scratch: string[] },
): Plan {
  const joined = joinedFiles(root, clashing, scratch)
  const apart = clashing.filter(({ path }) => !joined.some(({ to }) => to === path))
  const [versions, files] = [
    apart.filter(isVersion),
    apart.filter(file => !isVersion(file) && (file.here || file.other)),
  ]
  // The files that are joined, and the record of clashes, may be all that clashed.
  if (files.length + versions.length + joined.length === 0 && !hasRecord)
    throw new Error('no clashing file could be read on either side')

  const taken = new Set<string>()
  const { writes, moves } = writeVersions(root, versions, taken)
  const record = mergeRecords(sides.here.record, sides.other.record, { base: sides.base, moves })
  const ownFiles = becomeOwnFiles(root, writes, record, taken)
  const makers = new Set<string>()
  for (const file of files) {
    const known = record.paths[file.path]
    const split = splitFile(root, known ? sides : comingFrom(sides, file.path), file, taken)
    const entry: ClashEntry = { ...known, kept: split.kept, versions: [...(known?.versions ?? []), split.version] }
    const problem = entryProblem(file.path, entry)
    if (problem) throw new Error(`${file.path} cannot be kept in two versions: ${problem}`)
    record.paths[file.path] = entry
    writes.push(...split.writes)
    makers.add(split.version.by)
  }
  return { record, paths: files.map(({ path }) => path), makers, writes: [...writes, ...joined], ownFiles }
}

const isVersion = ({ path }: ClashFile) => path.toLowerCase().startsWith(`${VERSIONS_DIR}/`)

/** Both sides may have set a version aside under one name: the other side's then moves next to it. */
function writeVersions(root: string, versions: ClashFile[], taken: Set<string>) {
  const writes: Write[] = []
  const moves = new Map<string, string>()
  for (const { path, here, other } of versions) {
    if (here) writes.push({ from: here, to: path })
    if (!other) continue
    const to = here ? numberedSibling(root, path, taken) : path
    taken.add(to.toLowerCase())
    if (to !== path) moves.set(path, to)
    writes.push({ from: other, to })
  }
  return { writes, moves }
}

/** Versions that no clash lists any more become files like any other: gives them places outside the versions folder. */
function becomeOwnFiles(root: string, writes: Write[], { paths }: SuperpositionRecord, taken: Set<string>) {
  const listed = new Set(Object.values(paths).flatMap(entry => entry.versions.map(version => version.at)))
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
  return ownFiles
}

export type Plan = {
  record: SuperpositionRecord
  /** The ordinary files that are kept in two versions. */
  paths: string[]
  /** Whose versions were set aside, as words. */
  makers: Set<string>
  writes: Write[]
  /** Versions that somebody went on with while the clash was settled: where they lay, and the files that they became. */
  ownFiles: Map<string, string>
}

export type Write = { from: string; to: string }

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

type Split = { kept: ClashEntry['kept']; version: OtherVersion; writes: Plan['writes'] }

/** A clash that both sides settled, each their own way, is open again: its versions come from where they came from then. */
function comingFrom(sides: Sides, path: string): Sides {
  const origin = sides.base.paths[path]?.versions.find(version => version.base)?.base
  return origin ? { ...sides, ancestor: origin } : sides
}

/** The files of which one text holds what both sides meant, so that nobody has to settle them. */
function joinedFiles(root: string, files: ClashFile[], scratch: string[]): Write[] {
  const texts = files.flatMap(file => {
    const text = file.path === DOT_IGNORE ? joinedList(file) : file.path === MANIFEST_FILE ? oneName(root) : undefined
    return text === undefined ? [] : [{ to: file.path, text }]
  })
  return texts.map(({ to, text }) => {
    const from = tmpIn(root, 'joined')
    scratch.push(from)
    writeFileSync(from, text)
    return { from, to }
  })
}

/** Rules that both sides added to the never-share list hold together: until somebody settled, one side's would not. */
function joinedList({ here, other, base }: ClashFile): string | undefined {
  const textOf = (side: string | null) => (side ? readFileSync(side, 'utf8') : '')
  return here && other ? joinedNeverShare(textOf(base), textOf(here), textOf(other)) : undefined
}

/** Where both sides gave the project a new name, the cloud has the later one, and so has our record of the project. */
function oneName(root: string): string | undefined {
  const project = projectOf(projectsNow(), root)
  return project && manifestText(project)
}

/** A new file that the never-share list would keep out of the save, and its version with it. */
export function leftOutOfSaves(root: string, plan: Plan, clashing: string[]): string | undefined {
  const made = plan.writes.map(write => write.to).filter(path => !clashing.includes(path))
  const neverShared = neverSharedByName(root)
  if (!existsSync(join(root, SUPERPOSED_FILE))) made.push(SUPERPOSED_FILE)
  return made.find(path => neverShared(path, false))
}
