import { resolve } from 'node:path'
import { Refusal } from '../../../base/refused.ts'
import { unstageAll } from '../../engine/stage.ts'
import { holdingCopy, STILL_WORKING } from '../../turns/holding-copy.ts'
import { carryEdits } from '../transfer/carry-edits.ts'
import { saveNow } from './asked-saves.ts'

/** `aside` tells where files went that were in the way. */
type CaughtUp = { ok: boolean; error?: string; saved?: boolean; aside?: string }

/** Moves a copy to its branch's newest save, with the person's edits, and saves them. */
export async function catchUp(folder: string): Promise<CaughtUp> {
  const root = resolve(folder)
  const moved = await holdingCopy(root, async (): Promise<{ aside?: string }> => {
    await unstageAll(root)
    // Where the same lines were changed, the save itself keeps both.
    return (await carryEdits(root).catch(refusedHere)) ?? {}
  })
  if (!moved) return { ok: false, error: STILL_WORKING }
  const { ok, error, saved, aside = moved.aside } = await saveNow(root)
  return { ok, ...(error !== undefined && { error }), ...(saved !== undefined && { saved }), ...(aside && { aside }) }
}

function refusedHere(error: unknown): undefined {
  if (!(error instanceof Refusal)) throw error
}
