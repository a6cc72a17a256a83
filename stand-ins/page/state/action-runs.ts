import { velloran } from '../bridge.ts'
import { isMe } from './me.ts'

type Runs = Extract<Awaited<ReturnType<typeof velloran.vaultRuns>>, { runs: unknown }>
/** One run of an action. */
export type Run = Runs['runs'][number]
type Approval = { needed?: boolean; set_off_by?: string; secrets?: string[] }

/** What a run waits for that somebody else set off. */
export function approvalOf({ state, approval }: Run): Approval | undefined {
  const asked = approval as Approval | undefined
  return state === 'offered' && asked?.needed ? asked : undefined
}

/** Whether it waits for the person, and not for whoever may allow what they set off themself. */
export const waitsForMe = (run: Run): boolean => {
  const asked = approvalOf(run)
  return asked !== undefined && !isMe(asked.set_off_by ?? '')
}

/** Whoever set off what waits in a project until the person has seen it. */
export async function waitingRunsOf(root: string): Promise<string[]> {
  if ((await velloran.vaultActions(root)).actions.length === 0) return []
  const answer = await velloran.vaultRuns(root)
  return answer.ok ? answer.runs.filter(waitsForMe).map(run => approvalOf(run)?.set_off_by ?? 'Somebody') : []
}
