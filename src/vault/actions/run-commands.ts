import { type Refused, refused } from '../../base/refused.ts'
import { fileAtRevisionRemote } from '../cloud/read-by-id.ts'
import { parseAction } from '../rules/action-definition.ts'
import { ACTION_EXT, ACTIONS_DIR } from '../rules/action-words.ts'
import { actionScriptOf } from './action-script.ts'
import type { RunRow } from './runs.ts'

/** What a run's steps will start, as the save that it is for defines them; `script` comes with that save. */
export type RunCommands = { ok: true; steps: string[]; script?: string }

export async function commandsOfRun(
  repository: string,
  { action, branch, number = 0 }: RunRow,
): Promise<RunCommands | Refused> {
  const name = action + ACTION_EXT
  const read = await fileAtRevisionRemote(repository, number, `${ACTIONS_DIR}/${name}`, branch)
  if (!read.ok) return refused(`what ${action} runs could not be read: ${read.error}`)
  const text = Buffer.from(read.bytes).toString('utf8')
  const parsed = parseAction(text, name)
  if (!parsed.ok) return refused(`what ${action} runs could not be read: its definition is not valid`)
  const steps = parsed.def.steps.map(step => step.run.trimEnd())
  // Other lines of the file may name another script than the steps do.
  const script = actionScriptOf(steps.join('\n').replace(/^/gm, 'run: '))
  return { ok: true, steps, ...(script !== null && { script }) }
}
