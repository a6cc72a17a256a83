import type { KelmResult } from '../kelm-result.ts'

/** What a commit answers: the save it made, or why there is none where the copy or the engine is the reason. */
export type CommitRun = KelmResult & {
  save?: SaveMade | undefined
  noSave?: 'nothing new' | 'branch moved on' | 'files clash' | 'takes no metadata'
}

export type SaveMade = { number: number; signature: string }

export function commitRun(run: KelmResult): CommitRun {
  const { ok, out } = run
  if (ok) return { ...run, save: saveMadeIn(out) }
  if (/branch has been advanced by another instance/i.test(out)) return { ...run, noSave: 'branch moved on' }
  if (/still in conflict/i.test(out)) return { ...run, noSave: 'files clash' }
  if (/unexpected argument '--metadata'/.test(out)) return { ...run, noSave: 'takes no metadata' }
  return /nothing (?:is )?staged|nothing to commit|no changes/i.test(out) ? { ...run, noSave: 'nothing new' } : run
}

/** The last save that a commit's output names. */
function saveMadeIn(out: string): SaveMade | undefined {
  const plain = out.replace(/\x1b\[[\d;]*m/g, '')
  const signature = [...plain.matchAll(/Signature\s*:\s*([0-9a-f]{64})/g)].at(-1)?.[1]
  const number = [...plain.matchAll(/Revision\s*:\s*(\d+)/g)].at(-1)?.[1]
  return signature ? { number: Number(number ?? 0), signature } : undefined
}

/** Why the engine refused a commit, as far as it says so. */
export function commitRefusedFor(out: string): string | undefined {
  const reason = [...out.matchAll(/Commit failed: (.+)$/gm)].at(-1)?.[1]
  return reason?.replace(/\s*\(fork patch \d+\)\s*$/, '').trim()
}
