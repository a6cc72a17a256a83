import { runRoute } from './run-claim.ts'
import { askVault, type CloudAnswer } from './runner-cloud.ts'
import { type RunnerHost, runnerHost } from './runner-host.ts'
import { NOT_PUBLISHED, runProjectOf } from './runner-place.ts'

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
