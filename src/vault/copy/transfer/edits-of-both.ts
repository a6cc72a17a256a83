import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileSha256, sameBytes } from '../../../base/file-sha256.ts'
import { foldersAbove, statAt } from '../../../base/files-and-folders.ts'
import { mergeableTextAt } from '../../../base/mergeable-text.ts'
import { fewAtATime } from '../../../base/pause.ts'
import { Refusal } from '../../../base/refused.ts'
import { type Unsaved, unsavedHere } from '../../history/project-status.ts'
import { changedPlaces, versionDiffQuiet } from '../../history/version-diff.ts'
import { DOT_IGNORE } from '../../never-share/never-share-list.ts'
import { MANIFEST_FILE } from '../../projects/manifest.ts'
import { joinedNeverShare } from '../../rules/never-share-rules.ts'
import { SUPERPOSED_FILE } from '../../rules/own-folders.ts'
import { bothChanges } from '../../rules/three-way-merge.ts'
import { heldOutOfSaves } from '../clashes/beside/held-out-of-saves.ts'
import { joinedRecords } from '../clashes/beside/join-records.ts'
import { type MarkedView, markedViews, passingText } from '../clashes/beside/marked-views.ts'
import { readSwaps } from '../clashes/beside/swaps-record.ts'
import { fileLeftAt } from '../files/file-at.ts'
import { fileStamp } from '../files/put-in-place.ts'
import { tmpIn } from '../files/scratch.ts'
import { isSavedInPart } from '../saves/commit/files-in-part.ts'

/**
 * The files that the person edited here and others in the saves since, with what is to become of each. `scratch` takes up the
 * files made.
 */
export async function editsOfBoth(root: string, merging: Merging): Promise<CarriedFile[]> {
  const views = await markedViews(root)
  const edits = await changedByBoth(root, merging, views)
  const merged = await fewAtATime(edits, FILES_AT_ONCE, edit => mergeEdit(root, edit, { ...merging, views }))
  return merged.flat()
}

const FILES_AT_ONCE = 4

export type CarryOptions = {
  /** Whether the caller saves a file at once, and then keeps it side by side with others' version of the same lines. */
  mayClash?: (path: string) => boolean
  /** Files that leave the project, whatever others did with them. */
  leaving?: readonly string[] | undefined
  /** The edits go along as they are, and take back what others changed in the same files. */
  asTheyAre?: boolean
}

/** The unsaved edits that meet changes of others. What is held out of saves is put away around the move itself. */
async function changedByBoth(root: string, { from, to }: Merging, views: MarkedView[]): Promise<Unsaved[]> {
  const [unsaved, diff] = [await unsavedHere(root), await versionDiffQuiet(root, from, to)]
  if (!unsaved || !diff.ok) throw new Refusal('what has changed here could not be read')
  const changed = new Set(changedPlaces(diff.files))
  const filled = new Set(diff.files.flatMap(({ path, change }) => (change === 'D' ? [] : [path])))
  const folders = new Set([...filled].flatMap(foldersAbove))
  const held = new Set(await heldOutOfSaves(root))
  for (const { at } of views) held.delete(at)
  const own = unsaved.filter(({ rel }) => !held.has(rel) && rel !== MANIFEST_FILE)
  for (const { rel, change } of own) {
    const file = change === 'D' ? undefined : foldersAbove(rel).find(folder => filled.has(folder))
    if (file) throw new Refusal(`${file} is a file now, and a folder here: ${moveOut(rel)}`)
    if (change !== 'D' && folders.has(rel))
      throw new Refusal(`${rel} is a folder now, and a file here: ${moveOut(rel)}`)
  }
  return own.filter(({ rel, from: was }) => changed.has(rel) || (was !== undefined && changed.has(was)))
}

function moveOut(path: string): string {
  return `move ${path} out of the project's folder first`
}

type Merging = { from: string; to: string; scratch: string[]; options: CarryOptions }

/** A path that the person and others changed. */
export type CarriedFile = {
  path: string
  /** What the save has there that the copy stands on, and what the newest one has; null for no file. */
  before: string | null
  theirs: string | null
  /** What is to lie there once the copy has moved. */
  becomes: 'own' | 'theirs' | 'nothing' | Merged | ClashView
  clashes?: boolean
}

/** A text with the changes of both, and how the person's file looked that it was made of. */
type Merged = { text: string; of: string }

/** Both versions of a clash between marked lines. Once that is over, they go, unless somebody wrote among them. */
type ClashView = { clash: string; mayGo: boolean }

async function mergeEdit(
  root: string,
  edit: Unsaved,
  merging: Merging & { views: MarkedView[] },
): Promise<CarriedFile[]> {
  const { from, to, views, scratch, options } = merging
  const scratchFile = () => {
    const file = tmpIn(root, 'carried')
    scratch.push(file)
    return file
  }
  const readAt = async (path: string) => {
    const [before, theirs] = [scratchFile(), scratchFile()]
    const [read, readTheirs] = [await fileLeftAt(root, path, from, before), await fileLeftAt(root, path, to, theirs)]
    if (read === 'failed' || readTheirs === 'failed')
      throw new Refusal(`what others have made of ${path} could not be read`)
    return { path, before: read === 'written' ? before : null, theirs: readTheirs === 'written' ? theirs : null }
  }
  const { rel: path, from: was = path } = edit
  const { leaving = [], asTheyAre = false } = options
  const file = await readAt(path)
  const own = join(root, path)
  if (!statAt(own)?.isFile())
    return file.theirs ? [{ ...file, becomes: 'nothing', clashes: !asTheyAre && !leaving.includes(path) }] : []
  const view = views.find(({ at }) => at === path)
  if (view) return [{ ...file, becomes: { clash: view.clash, mayGo: mayGo(root, view) } }]
  if (isSavedInPart(root, path))
    throw new Refusal(`${path} is staged in part, and others have changed it since: get up to date first`)
  const old = was === path ? file : await readAt(was)
  const merged = asTheyAre ? undefined : await merge(own, scratchFile(), old)
  if (was === path) {
    const isSettled = asTheyAre || merged || (file.theirs && sameBytes(own, file.theirs))
    return [{ ...file, becomes: merged ?? 'own', clashes: !isSettled }]
  }
  // Where a moved file can't take up what others wrote, theirs stays at the old place.
  return [
    { ...file, becomes: merged ?? 'own', clashes: !asTheyAre && file.theirs !== null },
    { ...old, becomes: merged || asTheyAre ? 'nothing' : 'theirs' },
  ]
}

function mayGo(root: string, { clash, at }: MarkedView): boolean {
  const swap = readSwaps(root).paths[clash]
  const passing = swap && passingText(root, clash, swap, at)
  return passing != null && passing === fileSha256(join(root, at))
}

/** Brings the changes of both into one text; nothing where somebody has to choose. */
async function merge(
  own: string,
  text: string,
  { path, before, theirs }: Pick<CarriedFile, 'path' | 'before' | 'theirs'>,
): Promise<Merged | undefined> {
  if (!theirs) return undefined
  const of = fileStamp(own)
  const [base, ours, other] = [before ? mergeableTextAt(before) : '', mergeableTextAt(own), mergeableTextAt(theirs)]
  if (base === null || ours === null || other === null) return undefined
  const joined = JOINED.get(path)?.(base, ours, other) ?? (before ? await bothChanges(base, ours, other) : undefined)
  if (joined === undefined) return undefined
  writeFileSync(text, joined, { mode: statAt(own)?.mode })
  return { text, of }
}

/** Lists that hold what either side added. */
const JOINED = new Map<string, (base: string, ours: string, theirs: string) => string | undefined>([
  [DOT_IGNORE, joinedNeverShare],
  [SUPERPOSED_FILE, joinedRecords],
])
