import { basename, resolve } from 'node:path'
import { oneAtATime } from '../../../base/one-at-a-time.ts'
import { refused } from '../../../base/refused.ts'
import { readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { saveAt, saveSignature } from '../../history/save-named.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { QUARN_DIR, tellsOfClashes } from '../../rules/own-folders.ts'
import { saveTheseFiles } from '../saves/asked-saves.ts'
import { pushNow } from '../transfer/push-now.ts'
import { takePart } from './get-part-of-save.ts'
import { inViewTest } from './in-view.ts'
import { movingCopy } from './moving-copy.ts'
import { RESTORE_OF_A_SAVE } from './restore-version.ts'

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
  /** Files of that save whose text was erased from the history since. */
  erased?: string[]
  /** Files that differ from that save, but this copy does not take them in. */
  outside?: string[]
}

/** Makes an earlier save's files the project's newest save; the history only grows. */
export const restoreAsSave = oneAtATime(RESTORE_OF_A_SAVE, (folder: string, save: string | number) => {
  const root = resolve(folder)
  return movingCopy(root, keepNow => restoreAsSaveRun(root, String(save ?? ''), keepNow))
})

async function restoreAsSaveRun(root: string, save: string, keepNow: () => void): Promise<SaveRestored> {
  const signature = await saveSignature(root, save)
  if (!signature) return refused(`no save ${save} in ${basename(root)}`)
  const position = await readPositionNow(root)
  if (!position) return refused(UNREAD_POSITION)
  const here = position.revision.toLowerCase()
  if (position.tip && position.tip.toLowerCase() !== here)
    return {
      ...refused('this copy is on an older save: Get up to date first, then restore'),
      code: 'not_on_newest',
    }
  const nothing: SaveRestored = { ok: true, files: [], saved: false }
  if (here === signature) return nothing

  const diff = await versionDiffQuiet(root, here, signature)
  if (!diff.ok) return refused(diff.error || 'could not read what that save changes')
  const inView = inViewTest(root)
  const changed = diff.files.flatMap(({ path, fromPath }) => (fromPath ? [path, fromPath] : [path]))
  const isOurs = (path: string) => path.startsWith(`${QUARN_DIR}/`) || tellsOfClashes(path)
  const differ = [...new Set(changed)].filter(path => !isOurs(path))
  const wanted = differ.filter(inView)
  const left = differ.filter(path => !inView(path))
  const outside = left.length > 0 && { outside: left }
  if (wanted.length === 0) return { ...nothing, ...outside }
  const taken = await takePart(root, signature, wanted, { whole: true })
  if (!taken.ok) return refused(taken.error || "could not take that save's files")
  const took = taken.taken ?? []
  const erased = taken.erased && { erased: taken.erased }
  // None are left to take after a restore that was killed before it could save them.
  const files = took.length > 0 ? took : wanted
  keepNow()

  const row = await saveAt(root, signature).catch(() => null)
  const message = `restored #${row?.version || signature.slice(0, 8)}`
  // All that differed, so that the place a file moved away from is saved too. Who asks for an early save means its
  // deletions, however many there are.
  const saved = await saveTheseFiles(root, message, wanted, true)
  if (!saved.ok) return { ...refused(saved.error || 'the restored files were not saved'), files }
  // Restored private keys stay out of it; what somebody else saved a moment before is saved.
  const isSaved = saved.saved || (saved.code === 'already_saved' && saved.signature?.toLowerCase() !== here)
  if (!isSaved) return { ok: true, files: took, ...erased, ...outside, saved: false }
  const published = isPublished(root)
  const push = published ? await pushNow(root) : undefined
  if (push && !push.ok) {
    const error = `restored and saved here, not pushed yet: ${push.error || 'the push failed'}`
    return { ok: false, error, files, ...erased, ...outside, saved: true }
  }
  return {
    ok: true,
    files,
    ...erased,
    ...outside,
    saved: true,
    pushed: published,
    ...(row?.version ? { number: row.version } : {}),
  }
}
