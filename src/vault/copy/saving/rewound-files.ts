import { copyFileSync, existsSync, lstatSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { kelm } from '../../engine/kelm.ts'
import { unsavedOf } from '../../engine/unsaved.ts'
import { readPositionNow } from '../../history/position.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import { sameBytes } from '../record/file-sha256.ts'
import { dropTmp, moveInto, tmpIn } from '../record/scratch.ts'

/** The person's files put aside while a copy that stands behind its branch moves to the branch's newest save. */
export type RewoundFiles = {
  folder: string
  /** `kept` is a file's copy, null for a path where nothing was. */
  files: RewoundFile[]
}

type RewoundFile = { rel: string; kept: string | null }

/** Copies aside every file that the move would change; nothing when there is none. */
export async function keepRewound(root: string): Promise<RewoundFiles | undefined> {
  const position = await readPositionNow(root)
  if (!position?.tip || position.tip === position.revision) return undefined
  const diff = await versionDiffQuiet(root, position.revision, position.tip)
  if (!diff.ok || diff.files.length === 0) return undefined
  const folder = tmpIn(root, 'rewound')
  mkdirSync(folder, { recursive: true })
  const changed = diff.files.flatMap(file => (file.fromPath ? [file.path, file.fromPath] : [file.path]))
  const files = [...new Set(changed)].flatMap((rel, index): RewoundFile[] => {
    const there = lstatSync(join(root, rel), { throwIfNoEntry: false })
    if (!there) return [{ rel, kept: null }]
    if (!there.isFile()) return []
    const kept = join(folder, String(index))
    copyFileSync(join(root, rel), kept)
    return [{ rel, kept }]
  })
  return { folder, files }
}

/**
 * After the move the folder shows the person's own files again, over the branch's newest save. What was edited while
 * the engine ran stays, with the text from before beside it. The copies go only once every file is back.
 */
export async function putBackRewound(root: string, aside: RewoundFiles | undefined, synced: boolean): Promise<void> {
  if (!aside) return
  const edited = synced ? await editedHere(root) : new Set<string>()
  const left = synced ? aside.files.filter(file => !putBack(root, file, edited.has(file.rel))) : []
  if (left.length === 0) dropTmp(aside.folder)
}

/** The files that differ from the save the copy now stands on. */
async function editedHere(root: string): Promise<Set<string>> {
  const diff = await kelm(root, ['--json', 'diff'], { offline: true, timeoutMs: 60_000 })
  return new Set(unsavedOf(diff.out).map(file => file.rel))
}

function putBack(root: string, { rel, kept }: RewoundFile, differs: boolean): boolean {
  const file = join(root, rel)
  try {
    const editedMeanwhile = differs && existsSync(file)
    if (kept === null) {
      if (!editedMeanwhile) rmSync(file, { force: true })
    } else if (!sameBytes(kept, file)) {
      moveInto(kept, editedMeanwhile ? `${file}.before-catching-up` : file)
    }
    return true
  } catch (error) {
    console.error(`[vault] ${file} not put back (kept at ${kept}): ${(error as Error).message}`)
    return false
  }
}
