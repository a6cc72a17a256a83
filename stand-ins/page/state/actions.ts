import { velloran } from '../bridge.ts'
import { isMe } from '../people-names.ts'

type Runs = Extract<Awaited<ReturnType<typeof velloran.vaultRuns>>, { runs: unknown }>
/** One run of an action. */
export type Run = Runs['runs'][number]
type Approval = { needed?: boolean; set_off_by?: string; secrets?: string[] }

/** What a run waits for that somebody else set off. */
export function approvalOf({ state, approval }: Run): Approval | undefined {
  const asked = approval as Approval | undefined
  return state === 'offered' && asked?.needed ? asked : undefined
}

export function whoSetOff(run: Run): string {
  const who = approvalOf(run)?.set_off_by ?? 'Somebody'
  return isMe(who) ? 'You' : who
}

/** Those who manage a project allow what waits, also where they set it off themselves. */
export async function mayAllow(root: string): Promise<boolean> {
  const rung = await velloran.vaultMyRung(root)
  return rung.ok && rung.manages
}

/** Whoever set off what waits in a project until the person has seen it. */
export async function waitingRunsOf(root: string): Promise<string[]> {
  if ((await velloran.vaultActions(root)).actions.length === 0) return []
  const [answer, may] = await Promise.all([velloran.vaultRuns(root), mayAllow(root)])
  return answer.ok && may ? answer.runs.filter(approvalOf).map(whoSetOff) : []
}
