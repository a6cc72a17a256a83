import { dirname } from 'node:path'
import { dropEmptyFolders } from '../../../base/files-and-folders.ts'
import { asFields, textsIn } from '../../../base/json-of.ts'
import { type Note, noteInHand } from '../../../base/process-notes.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { firstFew } from '../../../base/texts.ts'
import { readPosition, readPositionNow } from '../../history/position.ts'
import { IN_HAND } from '../../rules/own-folders.ts'
import { noteForTurn, notesLeft, tellNext } from '../../turns/left-behind.ts'
import { keptTo } from '../files/file-at.ts'
import { fileStamp, replaceUnedited } from '../files/put-in-place.ts'
import { withScratch } from '../files/scratch.ts'
import { savedHere } from '../files/unsaved-edits.ts'

const TAKEN = 'taken'

/** Files being written as `save` has them into a copy that stands on `here`. */
type TakenNote = { here: string; save: string; paths: string[] }

export function noteTaking(root: string, taking: TakenNote): Note {
  return noteInHand(root, IN_HAND, TAKEN, taking)
}

/** Notes it until the end of this turn, which saves them. */
export async function noteTaken(root: string, save: string, paths: string[]): Promise<void> {
  const here = (await readPosition(root))?.revision.toLowerCase()
  if (here) noteForTurn(root, TAKEN, { here, save, paths } satisfies TakenNote)
}

/** Gives files back the text of the copy's own save that somebody was killed over who was writing another save's there. */
export async function putBackTaken(root: string): Promise<void> {
  for (const { what, end } of notesLeft(root, TAKEN)) {
    const { here, save, paths } = asFields(what) as Partial<TakenNote>
    const files = textsIn(paths)
    if (save && files.length > 0 && (await readPositionNow(root))?.revision.toLowerCase() === here) {
      const back: string[] = []
      for (const path of files) if (await asHere(root, path, save)) back.push(path)
      // Where nothing had been written yet, as over a file that another program holds, nothing was cut short.
      if (back.length > 0)
        tellNext(root, `a command was cut short that took ${firstFew(back)} from another save: the copy is as before`)
    }
    end()
  }
}

/** Whether a file was given back; what somebody has written there since stays. */
async function asHere(root: string, path: string, taken: string): Promise<boolean> {
  const place = savedPlace(root, path)
  const seen = fileStamp(place)
  if (!(await savedHere(root, path, taken))) return false
  return withScratch(root, 'back', async scratch => {
    const kept = await keptTo(root, path, scratch)
    if (kept === 'written') return replaceUnedited(root, scratch, place, seen)
    if (kept !== 'absent' || !replaceUnedited(root, null, place, seen)) return false
    dropEmptyFolders(root, dirname(place))
    return true
  })
}
