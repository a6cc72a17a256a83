import { copyFileSync, existsSync, linkSync, mkdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sameBytes } from '../../../../base/file-sha256.ts'
import { dropEmptyFolders, idAt, lstatAt } from '../../../../base/files-and-folders.ts'
import { flushToDiskSync } from '../../../../base/flush-to-disk.ts'
import { readJsonOr, writeJsonAtomic } from '../../../../base/json-file.ts'
import { moveFolder } from '../../../../base/replace-file.ts'
import { savedPlace } from '../../../../base/stored-path.ts'
import { unstageAll } from '../../../engine/stage.ts'
import { readPositionNow } from '../../../history/position.ts'
import { unsavedHere } from '../../../history/project-status.ts'
import { changedPlaces, versionDiffQuiet } from '../../../history/version-diff.ts'
import { tellsOfClashes } from '../../../rules/own-folders.ts'
import { underSaveLock } from '../../../turns/holding-copy.ts'
import { keepTextBefore } from '../../clashes/beside/kept-copies.ts'
import { markedViews } from '../../clashes/beside/marked-views.ts'
import { fileStamp, replaceUnedited } from '../../files/put-in-place.ts'
import { dropTmp, leftBehind, tmpIn } from '../../files/scratch.ts'

/** Moves a copy to its branch's newest save, and has the folder show all files as they were before that. */
export async function withFilesOfNow<Answer>(root: string, move: () => Promise<Answer>): Promise<Answer> {
  const aside = await keepRewound(root)
  let hasMoved = false
  try {
    const answer = await move()
    hasMoved = true
    return answer
  } finally {
    await putBackRewound(root, aside, hasMoved)
  }
}

const TAG = 'rewound'

/** Lies beside the copies, for whoever finds them after this process was killed. */
const NOTE = 'files.json'

/** The person's files put aside while a copy that stands behind its branch moves to the branch's newest save. */
type RewoundFiles = {
  folder: string
  /** The save that the copy stood on. */
  from: string
  files: RewoundFile[]
}

/** `kept` is the name of the file's copy in the folder, null for a path where nothing was. */
type RewoundFile = { rel: string; kept: string | null }

/** Copies aside every file that the move would change; nothing when there is none. */
export async function keepRewound(root: string): Promise<RewoundFiles | undefined> {
  const position = await readPositionNow(root)
  if (!position?.tip || position.tip === position.revision) return undefined
  const diff = await versionDiffQuiet(root, position.revision, position.tip)
  if (!diff.ok || diff.files.length === 0) return undefined
  // An earlier record of clashes would end, or open again, what others have settled or not since.
  const marked = new Set((await markedViews(root)).map(({ at }) => at))
  const changed = changedPlaces(diff.files).filter(path => !tellsOfClashes(path) && !marked.has(path))
  const folder = tmpIn(root, TAG)
  try {
    mkdirSync(folder, { recursive: true })
    const files = [...new Set(changed)].flatMap((rel, index) => copyAside(root, rel, folder, `${index}`))
    const aside = { folder, from: position.revision, files }
    writeJsonAtomic(join(folder, NOTE), aside)
    return aside
  } catch (error) {
    dropTmp(folder)
    throw error
  }
}

function copyAside(root: string, rel: string, folder: string, name: string): RewoundFile[] {
  const there = lstatAt(join(root, rel))
  if (!there) return [{ rel, kept: null }]
  if (!there.isFile()) return []
  const kept = join(folder, name)
  copyFileSync(join(root, rel), kept)
  // Until it is put back it may be the only copy of an edit.
  flushToDiskSync(kept)
  try {
    linkSync(join(root, rel), replacedOf(kept))
  } catch {
    // This disk knows no second names.
  }
  return [{ rel, kept: name }]
}

/** A second name for the file itself: what is typed there until the engine puts another in its place can be read here. */
const replacedOf = (kept: string) => `${kept}-replaced`

/** The text to put back: the copy, or what was typed since that was made. */
function lastText(file: string, kept: string): string {
  // A link would lead to another file of the person's, in a folder that somebody sent.
  const isReplaced = lstatAt(replacedOf(kept))?.isFile() === true && idAt(replacedOf(kept)) !== idAt(file)
  return isReplaced && !sameBytes(replacedOf(kept), kept) ? replacedOf(kept) : kept
}

/**
 * After the move the folder shows the person's own files again, over the branch's newest save. What was edited while
 * the engine ran stays, with the text from before beside it. The copies go only once every file is back.
 */
export async function putBackRewound(root: string, aside: RewoundFiles | undefined, synced: boolean): Promise<void> {
  if (!aside) return
  if (synced) {
    const unedited = await uneditedHere(root, aside.files)
    // Where a folder was a file, or the other way round, the one that is to go makes room.
    const [gone, kept] = [aside.files.filter(file => !file.kept), aside.files.filter(file => file.kept)]
    const left = [...gone, ...kept].filter(file => !putBack(root, aside.folder, file, unedited.get(file.rel)))
    if (left.length > 0) return rmSync(join(aside.folder, NOTE), { force: true })
  }
  dropTmp(aside.folder)
}

/** Puts back what a process had put aside that was killed before it could do so. */
export async function restoreRewound(root: string): Promise<void> {
  for (const folder of leftBehind(root, TAG)) {
    const note = readJsonOr<RewoundFiles | null>(join(folder, NOTE), null)
    if (note) await underSaveLock(root, () => restore(root, { ...note, folder }), 0)
  }
}

async function restore(root: string, aside: RewoundFiles): Promise<void> {
  // The engine may have outlived that process: it takes this once it has left the copy's files alone.
  await unstageAll(root)
  const position = await readPositionNow(root)
  if (!position) return
  // Where the copy was not moved, every file is where it was: these go with what else is swept after a day.
  if (position.revision === aside.from) moveFolder(aside.folder, tmpIn(root, 'unmoved'))
  else await putBackRewound(root, aside, true)
}

/** How the files look that are as in the save the copy now stands on. Where that can't be read, none may be. */
async function uneditedHere(root: string, files: readonly RewoundFile[]): Promise<Map<string, string>> {
  const seen = new Map(files.map(({ rel }) => [rel, fileStamp(join(root, rel))]))
  const unsaved = await unsavedHere(root)
  for (const rel of unsaved ? unsaved.map(file => file.rel) : [...seen.keys()]) seen.delete(rel)
  return seen
}

/** The note came with the project's folder, which may be somebody else's work: neither place may lead out of it. */
function putBack(root: string, folder: string, { rel, kept: name }: RewoundFile, unedited = 'none'): boolean {
  try {
    const file = savedPlace(root, rel)
    const kept = name && savedPlace(folder, name)
    if (kept === null) {
      if (fileStamp(file) === unedited) rmSync(file, { force: true })
      dropEmptyFolders(root, dirname(file))
    } else if (existsSync(kept) && !sameBytes(lastText(file, kept), file)) {
      const text = lastText(file, kept)
      if (!replaceUnedited(root, text, file, unedited)) keepTextBefore(root, text, rel, 'catching-up')
    }
    return true
  } catch (error) {
    console.error(`[vault] ${rel} not put back (kept in ${folder}): ${(error as Error).message}`)
    return false
  }
}
