import { resolve } from 'node:path'
import { oneAtATime } from '../../../base/one-at-a-time.ts'
import { refused } from '../../../base/refused.ts'
import { readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { noSaveWords, saveAt, saveSignature } from '../../history/save-named.ts'
import { changedPlaces, versionDiffQuiet } from '../../history/version-diff.ts'
import { inViewTest } from '../../history/view-rules-file.ts'
import { movingCopy } from '../../never-share/moving-copy.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { QUARN_DIR, tellsOfClashes } from '../../rules/own-folders.ts'
import { saveTheseFiles } from '../saves/asked-saves.ts'
import { unsettledWords } from '../standing/settled.ts'
import { pushNow } from '../transfer/push-now.ts'
import { takeWhole } from './get-part-of-save.ts'
import { getOthersFirst } from './others-first.ts'
import { RESTORE_OF_A_SAVE } from './restore-save.ts'

/** Makes an earlier save's files the project's newest save; the history only grows. */
export const restoreAsSave = oneAtATime(RESTORE_OF_A_SAVE, restoreAsSaveOnce)

async function restoreAsSaveOnce(folder: string, save: string | number): Promise<SaveRestored> {
  const root = resolve(folder)
  const signature = await saveSignature(root, String(save ?? ''))
  if (!signature) return refused(noSaveWords(root, String(save ?? '')))
  const position = await readPositionNow(root)
  if (!position) return refused(UNREAD_POSITION)
  if (position.tip && position.tip !== position.revision)
    return refused('this copy is on an older save: Get up to date first, then restore', 'not_on_newest')
  const unsettled = await unsettledWords(root)
  if (unsettled) return refused(unsettled)
  const { error, aside } = await getOthersFirst(root)
  const restored = error
    ? refused(error)
    : await movingCopy(root, keepNow => restoreAsSaveRun(root, signature, keepNow))
  return aside ? { ...restored, aside } : restored
}

async function restoreAsSaveRun(root: string, signature: string, keepNow: () => void): Promise<SaveRestored> {
  const here = (await readPositionNow(root))?.revision.toLowerCase()
  if (!here) return refused(UNREAD_POSITION)
  const nothing: SaveRestored = { ok: true, files: [], saved: false }
  if (here === signature) return nothing

  const diff = await versionDiffQuiet(root, here, signature)
  if (!diff.ok) return refused(diff.error || 'could not read what that save changes')
  const inView = inViewTest(root)
  const isOurs = (path: string) => path.startsWith(`${QUARN_DIR}/`) || tellsOfClashes(path)
  const differ = [...new Set(changedPlaces(diff.files))].filter(path => !isOurs(path))
  const wanted = differ.filter(inView)
  const left: LeftAsTheyAre = wanted.length < differ.length ? { outside: differ.filter(path => !inView(path)) } : {}
  if (wanted.length === 0) return { ...nothing, ...left }
  const { done, ...taken } = await takeWhole(root, signature, wanted)
  if (!taken.ok) {
    done()
    return refused(taken.error || "could not take that save's files")
  }
  if (taken.erased) left.erased = taken.erased
  if (taken.noRoom) left.noRoom = taken.noRoom
  keepNow()
  const saved = await saveTaken(root, signature, here, wanted, taken.taken ?? [])
  done()
  if (!saved.ok || !saved.saved) return { ...saved, ...left }
  const push = isPublished(root) ? await pushNow(root) : undefined
  if (push?.ok !== false) return { ...saved, ...left, pushed: push !== undefined }
  const error = `restored and saved here, not pushed yet: ${push.error || 'the push failed'}`
  return { ok: false, error, files: saved.files, ...left, saved: true }
}

/** Saves all that differed, so that the place a file moved away from is saved, too. */
async function saveTaken(
  root: string,
  from: string,
  here: string,
  wanted: string[],
  taken: string[],
): Promise<SaveRestored> {
  // None are left to take after a restore that was killed before it could save them.
  const files = taken.length > 0 ? taken : wanted
  const number = await numberHere(root, from).catch(() => undefined)
  // Who asks for an early save means its deletions, however many there are.
  const saved = await saveTheseFiles(root, `restored #${number || from.slice(0, 8)}`, wanted, true)
  if (!saved.ok) return { ...refused(saved.error || 'the restored files were not saved'), files }
  // Restored private keys stay out of it; what somebody else saved a moment before is saved.
  const isSaved = saved.saved || (saved.code === 'already_saved' && saved.signature?.toLowerCase() !== here)
  return isSaved
    ? { ok: true, files, saved: true, ...(number ? { number } : {}) }
    : { ok: true, files: taken, saved: false }
}

/** A save that came along with a merge has the number of another line, which is that of another save here. */
async function numberHere(root: string, save: string): Promise<number | undefined> {
  const number = (await saveAt(root, save))?.version
  const own = number ? await saveAt(root, number, { localOnly: true }) : null
  return own?.signature.toLowerCase() === save ? number : undefined
}

type SaveRestored = LeftAsTheyAre &
  (
    | {
        ok: true
        /** The files taken from that save. */
        files: string[]
        saved: boolean
        pushed?: boolean
        /** The restored save's number. */
        number?: number
        keptNeverShare?: string[]
      }
    | { ok: false; error: string; code?: string; files?: string[]; saved?: boolean; keptNeverShare?: string[] }
  )

type LeftAsTheyAre = {
  /** Tells of files that were in the way of what others had sent. */
  aside?: string
  /** Files of that save whose text was erased from the history since. */
  erased?: string[]
  /** Files of that save that this disk cannot hold, or not beside the others. */
  noRoom?: string[]
  /** Files that differ from that save, but this copy does not take them in. */
  outside?: string[]
}
