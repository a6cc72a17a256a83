import { type KelmOptions, kelm } from './kelm.ts'
import type { KelmResult } from './kelm-result.ts'
import { stagedEntries } from './output/staged-status.ts'

/** What the engine tells of a copy: where it stands, what is staged, and a merge that waits for its save. */
export type CopyStatus = KelmResult & {
  repository?: string
  branch?: string
  /** The save that the copy stands on. */
  here?: string
  /** The vault's newest save of the branch, as this copy knows it, or as the vault just said when asked online. */
  vault?: string
  /** The paths staged for the next save, both sides of a move. */
  staged: string[]
  mergeWaits: boolean
  /** The save on the other side of the waiting merge. */
  incoming?: string
  /** Files that the waiting merge could not bring together. */
  clashing: string[]
}

export async function copyStatus(root: string, options: KelmOptions = {}): Promise<CopyStatus> {
  return statusIn(await kelm(root, ['status'], { offline: true, ...options }))
}

export function statusIn(run: KelmResult): CopyStatus {
  const { out } = run
  const found = (words: RegExp) => words.exec(out)?.[1]
  const save = (words: RegExp) => found(words)?.toLowerCase()
  return {
    ...run,
    repository: save(/Repository\W+([0-9a-f]{8,})/i),
    branch: found(/^On branch (\S+)/m),
    here: save(/^On branch .*? revision\s+\d+\s*->\s*([0-9a-f]{64})/im),
    vault: save(/^Remote revision\s+\d+\s*->\s*([0-9a-f]{8,})/im),
    staged: stagedEntries(out),
    // Branches and files may be called anything, so these words count only where a line begins.
    mergeWaits: /^(?:\s|\x1b\[[\d;]*m)*(?:Pending merge|Changes in conflict)/im.test(out),
    incoming: save(/Pending merge, incoming revision\s+([0-9a-f]{64})/i),
    clashing: clashingFiles(out),
  }
}

const CLASHING = /^[MAD]\s+(.+?)\s*\([MAD]\)!?\s*$/

function clashingFiles(out: string): string[] {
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
