import type { HeldOut } from '../saving/held-out.ts'

/** The answer of a save. */
export type SaveResult = {
  ok: boolean
  saved?: boolean
  parts?: number
  staged?: number
  number?: number
  signature?: string
  heldBack?: string
  heldOut?: HeldOut[]
  code?: 'not_changed' | 'mass_delete' | 'already_saved'
  unknown?: string[]
  deleting?: number
  of?: number | null
  message?: string
  error?: string
}

export async function saveCycle(
  _root: string,
  _message?: string,
  _options?: { all?: boolean; only?: readonly string[]; yes?: boolean },
): Promise<SaveResult> {
  throw new Error('not built')
}

/** One save of what is staged, or of every change when nothing is. */
export async function saveNow(
  _root: string,
  _message?: string,
  _options?: { all?: boolean; yes?: boolean },
): Promise<SaveResult> {
  throw new Error('not built')
}

/** One save of the files named. */
export async function saveTheseFiles(
  _root: string,
  _message: string | undefined,
  _only: readonly string[],
  _yes?: boolean,
): Promise<SaveResult> {
  throw new Error('not built')
}
