import { mergeWaits } from '../record/merge-waits.ts'

/** What the engine's plain status tells of a merge. */
export type ClashStatus = {
  /** A merge waits for its save. */
  waits: boolean
  /** The clashing files. */
  files: string[]
  here?: string
  vault?: string
  /** The other side of the waiting merge. */
  incoming?: string
}

const CLASHING = /^[MAD]\s+(.+?)\s*\([MAD]\)!?\s*$/

export function clashStatusOf(out: string): ClashStatus {
  const here = /^On branch .*? revision\s+\d+\s*->\s*([0-9a-f]{64})/im.exec(out)?.[1]
  const vault = /^Remote revision\s+\d+\s*->\s*([0-9a-f]{64})/im.exec(out)?.[1]
  const incoming = /Pending merge, incoming revision\s+([0-9a-f]{64})/i.exec(out)?.[1]
  return {
    waits: mergeWaits(out),
    files: conflictFilesOf(out),
    ...(here ? { here: here.toLowerCase() } : {}),
    ...(vault ? { vault: vault.toLowerCase() } : {}),
    ...(incoming ? { incoming: incoming.toLowerCase() } : {}),
  }
}

/** The files in the status's list of clashes. */
export function conflictFilesOf(out: string): string[] {
  const lines = out.split(/\r?\n/)
  const heading = lines.findIndex(line => /^Changes in conflict:/i.test(line))
  const files: string[] = []
  for (const line of heading < 0 ? [] : lines.slice(heading + 1)) {
    const file = CLASHING.exec(line)?.[1]
    if (!file) break
    files.push(file.trim())
  }
  return files
}
