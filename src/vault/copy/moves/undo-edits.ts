import { fewAtATime } from '../../../base/few-at-a-time.ts'
import { inSteps } from '../../../base/pause.ts'
import { restoreSetAside, type SetAsideRun } from '../../downloads/set-aside.ts'
import { keptTo } from '../files/file-at.ts'
import { dropTmp, tmpIn } from '../files/scratch.ts'
import { type GivingWay, putEditsAside } from './edits-aside.ts'

const FILES_AT_ONCE = 4

type UndoneEdits = {
  run: SetAsideRun | undefined
  /** Puts the edits back, where nobody has written since; answers those that stay aside. */
  putBack(): SetAsideRun | undefined
}

/** Gives files back the text of the save that the copy stands on; what they held goes aside. */
export async function undoEdits(root: string, paths: readonly string[]): Promise<UndoneEdits> {
  const texts: string[] = []
  try {
    const files = await fewAtATime(paths, FILES_AT_ONCE, async (path): Promise<GivingWay> => {
      const scratch = tmpIn(root, 'undo')
      texts.push(scratch)
      const read = await keptTo(root, path, scratch)
      if (read === 'failed') throw new Error(`what the last save holds of ${path} could not be read`)
      return { path, text: read === 'written' ? scratch : undefined }
    })
    const { run, isWritten } = await putEditsAside(root, files)
    return { run, putBack: () => run && restoreSetAside(root, run, new Set(run.files.filter(isWritten))) }
  } finally {
    await inSteps(texts, text => dropTmp(text))
  }
}
