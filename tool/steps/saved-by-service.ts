import type { SaveResult } from '../../src/vault/copy/cycle/asked-saves.ts'
import { readSaves } from '../../src/vault/history/read-saves.ts'
import { BROKEN_OFF } from '../ask-service.ts'

/** The save that the background service had made for this command before it was gone: what changed is in there. */
export async function savedByService(root: string, result: SaveResult): Promise<SaveResult> {
  const began = Number(process.env[BROKEN_OFF])
  if (result.saved || !began) return result
  const { rows } = await readSaves(root, { count: 1 }, { offline: true })
  const [newest] = rows
  // Its time is in whole seconds.
  if (!newest || Date.parse(newest.date) < began - 1000) return result
  return { ok: true, saved: true, number: newest.version, signature: newest.signature }
}
