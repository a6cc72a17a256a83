import { join } from 'node:path'
import { fewAtATime } from '../../../base/few-at-a-time.ts'
import { keptTo } from '../record/file-at.ts'
import { fileStamp } from '../record/saved-here.ts'
import { dropTmp, tmpIn } from '../record/scratch.ts'
import { restoreSetAside, type SetAsideRun } from '../view/set-aside.ts'
import { type GivingWay, putEditsAside } from './edits-aside.ts'

const FILES_AT_ONCE = 4

export type UndoneEdits = {
  run: SetAsideRun | undefined
  /** Puts the edits back, where nobody has written since; answers those that stay aside. */
  putBack(): SetAsideRun | undefined
}

/** Gives files back the text of the save that the copy stands on; what they held goes aside. */
export async function undoEdits(root: string, paths: readonly string[]): Promise<UndoneEdits> {
  const texts = paths.map(path => ({ path, scratch: tmpIn(root, 'undo') }))
  try {
    const files = await fewAtATime(texts, FILES_AT_ONCE, async ({ path, scratch }): Promise<GivingWay> => {
      const read = await keptTo(root, path, scratch)
      if (read === 'failed') throw new Error(`what the last save holds of ${path} could not be read`)
      return { path, text: read === 'written' ? scratch : undefined }
    })
    const run = putEditsAside(root, files)
    const stamps = new Map(run?.files.map(path => [path, fileStamp(join(root, path))]))
    const isWritten = (path: string) => fileStamp(join(root, path)) !== stamps.get(path)
    return { run, putBack: () => run && restoreSetAside(root, run, new Set(run.files.filter(isWritten))) }
  } finally {
    dropTmp(...texts.map(({ scratch }) => scratch))
  }
}
