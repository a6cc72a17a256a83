import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { sameBytes } from '../../../base/file-sha256.ts'
import { dropEmptyFolders, lstatAt } from '../../../base/files-and-folders.ts'
import { inSteps } from '../../../base/pause.ts'
import { Refusal } from '../../../base/refused.ts'
import { firstFew } from '../../../base/texts.ts'
import { kelm } from '../../engine/kelm.ts'
import { cutKelm } from '../../engine/output/error-words.ts'
import { syncRun } from '../../engine/output/sync-output.ts'
import { readPositionNow } from '../../history/position.ts'
import { withAllKeptHome } from '../../never-share/keep-never-share.ts'
import { tellsOfClashes } from '../../rules/own-folders.ts'
import { liftSwaps } from '../clashes/beside/lift-swaps.ts'
import { carryInSteps } from '../clashes/beside/shown-version.ts'
import { readSuperposed } from '../clashes/beside/superposition-record.ts'
import { restoreSwaps } from '../clashes/beside/swaps-after-run.ts'
import { forgetCarriedClashes, noteCarriedClashes } from '../clashes/merging/carried-clashes.ts'
import { copyInto, fileStamp, keepAlso, replaceUnedited } from '../files/put-in-place.ts'
import { dropTmp, tmpIn } from '../files/scratch.ts'
import { forgetSetAside, setAsideWords } from '../files/set-aside.ts'
import { keepEditsAside, undoEdits } from '../files/undo-edits.ts'
import { type CarriedFile, type CarryOptions, editsOfBoth } from './edits-of-both.ts'
import { saveFirstWords } from './files-in-the-way.ts'
import { pastObstacles } from './past-obstacles.ts'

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
    // What was typed into a version shown here counts as an edit of that version's file.
    await carryInSteps(root)
    const files = await editsOfBoth(root, { from, to, scratch, options })
    // Nobody sees how clashes are kept, and an edit of a version that was settled since becomes a file of its own.
    const mayClash = (path: string) => tellsOfClashes(path) || options.mayClash?.(path) === true
    const stuck = files.filter(({ path, clashes }) => clashes && !mayClash(path))
    if (stuck.length > 0) throw new Refusal(bothWords(stuck.map(({ path }) => path)))
    const aside = await withAllKeptHome(root, () => withSwapsLifted(root, () => moveWithout(root, { from, to }, files)))
    return aside ? { aside } : {}
  } finally {
    await inSteps(scratch, file => dropTmp(file))
  }
}

/**
 * Keeps the saved versions at clashing files' places throughout. Lifted for the engine's run alone, a version shown there would
 * have its edits written again into the file that was just cleared of them, and that stops the run.
 */
async function withSwapsLifted<Answer>(root: string, work: () => Promise<Answer>): Promise<Answer> {
  const lifted = await liftSwaps(root)
  try {
    return await work()
  } finally {
    await restoreSwaps(root, lifted)
  }
}

/** How the refusal begins where a person and others changed the same lines. */
function bothWords(paths: string[]): string {
  const them = paths.length > 1 ? 'them' : 'it'
  return `others have changed ${firstFew(paths)}, too, since the save that this copy stands on: save ${them} by name first`
}

/**
 * Moves the copy with these files as the save has them that it stands on, and fills their places afterwards. Answers what
 * there is to tell of files that went elsewhere.
 */
async function moveWithout(root: string, { from, to }: { from: string; to: string }, files: CarriedFile[]) {
  const isHere = ({ path }: CarriedFile) => lstatAt(join(root, path)) !== undefined
  // No save tells of an empty folder, which lies in the way of the file that was there.
  for (const { path } of files) if (lstatAt(join(root, path))?.isDirectory()) dropEmptyFolders(root, join(root, path))
  const gone = files.filter(file => !isHere(file) && file.before)
  const edits = await undoEdits(
    root,
    files.filter(isHere).map(({ path }) => path),
  )
  for (const { path, before } of gone) copyInto(root, before!, join(root, path))
  const clashing = files.flatMap(({ path, clashes }) => (clashes ? [path] : []))
  if (clashing.length > 0) noteCarriedClashes(root, { base: from, incoming: to, clashing })
  const run = await pastObstacles(root, async () => syncRun(await kelm(root, ['sync', to], { offline: true })), {
    mayTell: false,
  })
  if (!run.ok) {
    if (clashing.length > 0) forgetCarriedClashes(root)
    const left = edits.putBack()
    for (const { path, before } of gone) if (sameBytes(join(root, path), before!)) rmSync(join(root, path))
    const why = run.heldOpen ?? (await saveFirstWords(root, run.edits)) ?? cutKelm(run.out, -240)
    throw new Refusal(left ? `${why}. ${setAsideWords(left)}` : why)
  }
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
