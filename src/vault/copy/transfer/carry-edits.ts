import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileSha256, sameBytes } from '../../../base/file-sha256.ts'
import { fileSize, foldersAbove, lstatAt, statAt } from '../../../base/files-and-folders.ts'
import { isMergeableText } from '../../../base/mergeable-text.ts'
import { fewAtATime, inSteps } from '../../../base/pause.ts'
import { Refusal } from '../../../base/refused.ts'
import { firstFew } from '../../../base/texts.ts'
import { kelm } from '../../engine/kelm.ts'
import { cutKelm } from '../../engine/output/error-words.ts'
import { syncRun } from '../../engine/output/sync-output.ts'
import { readPositionNow } from '../../history/position.ts'
import { type Unsaved, unsavedHere } from '../../history/project-status.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import { withAllKeptHome } from '../../never-share/keep-never-share.ts'
import { DOT_IGNORE } from '../../never-share/never-share-list.ts'
import { MANIFEST_FILE } from '../../projects/manifest.ts'
import { joinedNeverShare } from '../../rules/never-share-rules.ts'
import { tellsOfClashes } from '../../rules/own-folders.ts'
import { diff3Merge } from '../../rules/three-way-merge.ts'
import { heldOutOfSaves } from '../clashes/beside/held-out-of-saves.ts'
import { type MarkedView, markedViews, passingText } from '../clashes/beside/marked-views.ts'
import { joinedRecords, readSuperposed, SUPERPOSED_FILE } from '../clashes/beside/superposition-record.ts'
import { readSwaps } from '../clashes/beside/swaps-record.ts'
import { noteCarriedClashes } from '../clashes/merging/carried-clashes.ts'
import { fileAt } from '../files/file-at.ts'
import { copyInto, dropTmp, keepAlso, tmpIn } from '../files/scratch.ts'
import { forgetSetAside, keepEditsAside, setAsideWords, undoEdits } from '../files/set-aside.ts'
import { fileStamp, replaceUnedited } from '../files/unsaved-edits.ts'
import { isSavedInPart } from '../saves/commit/files-in-part.ts'
import { saveFirstWords } from './files-in-the-way.ts'
import { pastObstacles } from './past-obstacles.ts'

type CarryOptions = {
  /** Whether the caller saves a file at once, and then keeps it side by side with others' version of the same lines. */
  mayClash?: (path: string) => boolean
  /** Files that leave the project, whatever others did with them. */
  leaving?: readonly string[] | undefined
  /** The edits go along as they are, and take back what others changed in the same files. */
  asTheyAre?: boolean
}

/** `aside` tells of files that went elsewhere. */
type Carried = { aside?: string }

/**
 * Takes a copy that stands on an older save of its branch to the newest one here, and the person's unsaved edits along:
 * where others changed the same file since, both changes are in it. Nothing for a copy that stands there already; throws a
 * `Refusal`, with all as it was, where somebody has to decide first.
 */
export async function carryEdits(root: string, options: CarryOptions = {}): Promise<Carried | undefined> {
  const position = await readPositionNow(root)
  if (!position || position.tip === position.revision) return undefined
  const { revision: from, tip: to } = position
  const scratch: string[] = []
  try {
    const views = await markedViews(root)
    const edits = await changedByBoth(root, from, to, views)
    const merging = { from, to, views, scratch, options }
    const merged = await fewAtATime(edits, FILES_AT_ONCE, edit => mergeEdit(root, edit, merging))
    const files = merged.flat()
    // Nobody sees how clashes are kept, and an edit of a version that was settled since becomes a file of its own.
    const mayClash = (path: string) => tellsOfClashes(path) || options.mayClash?.(path) === true
    const stuck = files.filter(({ path, clashes }) => clashes && !mayClash(path))
    if (stuck.length > 0) throw new Refusal(bothWords(stuck.map(({ path }) => path)))
    const aside = await withAllKeptHome(root, () => moveWithout(root, { from, to }, files))
    return aside ? { aside } : {}
  } finally {
    await inSteps(scratch, file => dropTmp(file))
  }
}

const FILES_AT_ONCE = 4

/** How the refusal begins where a person and others changed the same lines. */
function bothWords(paths: string[]): string {
  const them = paths.length > 1 ? 'them' : 'it'
  return `others have changed ${firstFew(paths)}, too, since the save that this copy stands on: save ${them} by name first`
}

/** The unsaved edits that meet changes of others. What is held out of saves is put away around the move itself. */
async function changedByBoth(root: string, from: string, to: string, views: MarkedView[]): Promise<Unsaved[]> {
  const [unsaved, diff] = [await unsavedHere(root), await versionDiffQuiet(root, from, to)]
  if (!unsaved || !diff.ok) throw new Refusal('what has changed here could not be read')
  const changed = new Set(diff.files.flatMap(({ path, fromPath }) => (fromPath ? [path, fromPath] : [path])))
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

type Merging = { from: string; to: string; views: MarkedView[]; scratch: string[]; options: CarryOptions }

/** A path that the person and others changed. */
type CarriedFile = {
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

async function mergeEdit(root: string, edit: Unsaved, merging: Merging): Promise<CarriedFile[]> {
  const { from, to, views, scratch, options } = merging
  const scratchFile = () => {
    const file = tmpIn(root, 'carried')
    scratch.push(file)
    return file
  }
  const readAt = async (path: string) => {
    const [before, theirs] = [scratchFile(), scratchFile()]
    const [read, readTheirs] = [await fileAt(root, path, from, before), await fileAt(root, path, to, theirs)]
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
  const sides = [before, own, theirs]
  if (!theirs || sides.some(file => file && fileSize(file) > MERGED_MOST)) return undefined
  const of = fileStamp(own)
  const bytes = sides.map(file => (file ? readFileSync(file) : Buffer.alloc(0)))
  if (!bytes.every(side => isMergeableText(side))) return undefined
  const [base, ours, other] = bytes.map(side => side.toString('utf8')) as [string, string, string]
  const lists = JOINED[path]?.(base, ours, other)
  const merged = lists === undefined && before ? await diff3Merge(base, ours, other, NO_LABELS) : undefined
  const joined = lists ?? (merged?.conflicts === 0 ? merged.text : undefined)
  if (joined === undefined) return undefined
  writeFileSync(text, joined, { mode: statAt(own)?.mode })
  return { text, of }
}

/** Lists that hold what either side added. */
const JOINED: Record<string, (base: string, ours: string, theirs: string) => string | undefined> = {
  [DOT_IGNORE]: joinedNeverShare,
  [SUPERPOSED_FILE]: joinedRecords,
}

const MERGED_MOST = 8 * 1024 * 1024
const NO_LABELS = { ours: '', base: '', theirs: '' }

/**
 * Moves the copy with these files as the save has them that it stands on, and fills their places afterwards. Answers what
 * there is to tell of files that went elsewhere.
 */
async function moveWithout(root: string, { from, to }: { from: string; to: string }, files: CarriedFile[]) {
  const isHere = ({ path }: CarriedFile) => lstatAt(join(root, path)) !== undefined
  const gone = files.filter(file => !isHere(file) && file.before)
  const edits = await undoEdits(
    root,
    files.filter(isHere).map(({ path }) => path),
  )
  for (const { path, before } of gone) copyInto(root, before!, join(root, path))
  const run = await pastObstacles(root, async () => syncRun(await kelm(root, ['sync', to], { offline: true })), {
    mayTell: false,
  })
  if (!run.ok) {
    const left = edits.putBack()
    for (const { path, before } of gone) if (sameBytes(join(root, path), before!)) rmSync(join(root, path))
    const why = run.heldOpen ?? (await saveFirstWords(root, run.edits)) ?? cutKelm(run.out, -240)
    throw new Refusal(left ? `${why}. ${setAsideWords(left)}` : why)
  }
  const clashing = files.flatMap(({ path, clashes }) => (clashes ? [path] : []))
  if (clashing.length > 0) noteCarriedClashes(root, { base: from, incoming: to, clashing })
  const isFilled = files.map(file => fill(root, file, edits.run?.folder)).every(filled => filled)
  if (edits.run && isFilled) forgetSetAside(edits.run)
  const left = isFilled ? undefined : await keepEditsAside(root, edits.run)
  return left ? setAsideWords(left) : run.aside
}

/** Puts at a path what is to lie there; `aside` has the person's own. What somebody wrote anywhere since stays. */
function fill(root: string, { path, becomes, theirs }: CarriedFile, aside = ''): boolean {
  const file = join(root, path)
  const seen = fileStamp(file)
  if (theirs ? !sameBytes(file, theirs) : lstatAt(file)) return false
  if (becomes === 'theirs') return true
  if (becomes === 'nothing') return replaceUnedited(root, null, file, seen)
  const own = join(aside, path)
  if (typeof becomes === 'object' && 'text' in becomes)
    return fileStamp(own) === becomes.of && replaceUnedited(root, becomes.text, file, seen)
  if (becomes !== 'own' && !readSuperposed(root).paths[becomes.clash]) return becomes.mayGo
  const text = tmpIn(root, 'own')
  keepAlso(own, text)
  return replaceUnedited(root, text, file, seen)
}
