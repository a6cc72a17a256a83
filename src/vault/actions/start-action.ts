import { type Refused, refused } from '../../base/refused.ts'
import { fileAtRevisionRemote } from '../history/files-at-saves/files-in-cloud.ts'
import { parseAction } from '../rules/action-definition.ts'
import { ACTION_EXT, ACTIONS_DIR } from '../rules/action-types.ts'
import { actionScriptOf } from './action-files.ts'
import { runRoute } from './run-claim.ts'
import { askVault, type CloudAnswer } from './runner-cloud.ts'
import { type RunnerHost, runnerHost } from './runner-host.ts'
import { NOT_PUBLISHED, runProjectOf } from './runner-place.ts'
import type { RunRow } from './runs.ts'

export type StartOptions = { branch?: string | undefined; inputs?: Record<string, string> | undefined }
export type ApproveOptions = { branch?: string | undefined; save?: string | undefined }

/** Has the vault offer a run of an action, as the branch's newest save defines it. */
export function startAction(
  host: RunnerHost,
  repository: string,
  action: string,
  { branch, inputs = {} }: StartOptions = {},
): Promise<CloudAnswer> {
  return askVault(host, repository, `${runRoute(action, branchInRoute(branch))}/start`, { inputs })
}

/** Lets an offered run go on that somebody else set off. */
function approveAction(
  host: RunnerHost,
  repository: string,
  action: string,
  { branch, save }: ApproveOptions = {},
): Promise<CloudAnswer> {
  return askVault(host, repository, `${runRoute(action, branchInRoute(branch))}/approve`, save ? { save } : {})
}

export async function projectActionStart(
  project: string,
  action: string,
  options?: StartOptions,
): Promise<CloudAnswer> {
  const repository = runProjectOf(project)
  return repository ? startAction(runnerHost(), repository, action, options) : { ...NOT_PUBLISHED }
}

export async function projectActionApprove(
  project: string,
  action: string,
  options?: ApproveOptions,
): Promise<CloudAnswer> {
  const repository = runProjectOf(project)
  return repository ? approveAction(runnerHost(), repository, action, options) : { ...NOT_PUBLISHED }
}

function branchInRoute(branch: string | undefined): string {
  return encodeURIComponent(branch?.trim() || 'default')
}

/**
 * What a run's steps will start, the secrets they are given, and the machines that may take it, as the save that it is for
 * defines them; `script` comes with that save.
 */
type RunCommands = { ok: true; steps: string[]; secrets: string[]; runsOn: string; script?: string }

export async function commandsOfRun(
  repository: string,
  { action, branch, save, number = 0 }: Pick<RunRow, 'action' | 'branch' | 'save' | 'number'>,
): Promise<RunCommands | Refused> {
  const name = action + ACTION_EXT
  const read = await fileAtRevisionRemote(repository, number, `${ACTIONS_DIR}/${name}`, branch)
  if (!read.ok) return refused(`what ${action} runs could not be read: ${read.error}`)
  // Who pushes a merge can have the number stand for another save than the run's.
  if (read.save === undefined || read.save !== save)
    return refused(`what ${action} runs could not be read: its save is not #${number} of the branch any more`)
  const text = Buffer.from(read.bytes).toString('utf8')
  const parsed = parseAction(text, name)
  if (!parsed.ok) return refused(`what ${action} runs could not be read: its definition is not valid`)
  const steps = parsed.def.steps.map(step => step.run.trimEnd())
  // Other lines of the file may name another script than the steps do.
  const script = actionScriptOf(steps.join('\n').replace(/^/gm, 'run: '))
  const { needs, runsOn } = parsed.def
  return { ok: true, steps, secrets: needs.secrets, runsOn, ...(script !== null && { script }) }
}
