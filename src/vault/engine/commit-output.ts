import type { KelmResult } from './kelm-result.ts'
import { engineSaid } from './said.ts'

/** What a commit answers, and why there is no save where the copy itself is the reason. */
export type CommitRun = KelmResult & { noSave?: 'nothing new' | 'branch moved on' | 'files clash' }

export function commitRun(run: KelmResult): CommitRun {
  if (run.ok) return run
  if (engineSaid(run.out, 'branch moved on meanwhile')) return { ...run, noSave: 'branch moved on' }
  if (engineSaid(run.out, 'still in conflict')) return { ...run, noSave: 'files clash' }
  return engineSaid(run.out, 'nothing to save') ? { ...run, noSave: 'nothing new' } : run
}

export type SaveMade = { number: number; signature: string }

/** The last save that a commit's output names. */
export function saveMadeIn(out: string): SaveMade | undefined {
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
