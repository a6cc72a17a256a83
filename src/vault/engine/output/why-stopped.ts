import { editsInTheWay } from './edits-in-the-way.ts'
import { remoteGoneWords, takenDownWords } from './gone-from-vault.ts'
import { told } from './words-in-output.ts'

/** The vault refused a run's token. */
export const STALE_TOKEN = /token_stale|\bNot authenticated\b/

const WORDS = {
  /** The vault was there and could not answer. */
  vaultBusy:
    /Disconnected|\b503\b|\bunavailable\b|could not answer; try again|cannot be read right now|could not read remote revision/i,
  staleToken: STALE_TOKEN,
  diskFull: /no space left|not enough space|disk full|disk is full|ENOSPC/i,
  mayHaveClashed: /staged state|conflict/i,
}

/** What can keep a run from moving files or saves, as far as its output tells of it. */
export type WhyStopped = ReturnType<typeof whyStopped>

export function whyStopped(out: string) {
  return {
    ...told(out, WORDS),
    /** The unsaved files in its way, as far as they are named; absent when it stopped at none. */
    edits: editsInTheWay(out),
    /** The vault's sentence on a project that was taken down. */
    takenDown: takenDownWords(out),
    /** The project is gone from the vault, or this person was taken off it. */
    goneFromVault: remoteGoneWords(out),
  }
}
