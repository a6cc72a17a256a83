import { nodeOf } from '../../../src/vault/rules/action-paths.ts'
import type { PushAsked, PushJudgement } from '../../store/vault-side.ts'
import type { Cloud } from '../cloud-context.ts'
import { keepRun, type Run, runByNumber } from '../state/runs.ts'
import { readToken } from '../state/tokens.ts'

/** The run whose save a token pushes: null when its machine no longer holds it, undefined for any other token. */
export function runOfToken(cloud: Cloud, token: string): Run | null | undefined {
  const scope = readToken(cloud.state, token)
  if (scope?.kind !== 'repository' || scope.run === undefined) return undefined
  const run = runByNumber(cloud.state, scope.repository, scope.run.number)
  return run?.state === 'claimed' && run.lease?.id === scope.run.lease ? run : null
}

/** A run pushes one save, on top of the one that it was for and within what it may write. */
export function judgeRunPush(cloud: Cloud, push: PushAsked, run: Run | null): PushJudgement {
  if (!run) return { take: false, message: "lease_gone: this run is no longer this machine's" }
  if (push.repository !== run.project || push.branch !== run.branch) {
    return { take: false, message: `a run of ${run.action} saves to the branch it ran on: ${run.branchName}` }
  }
  // A person's push brings a deleted branch back; a run that went on meanwhile does not.
  if (cloud.vault.repository(run.project)?.branch(run.branch)?.deleted) {
    return { take: false, message: 'run_stale: the branch was deleted while the run was going' }
  }
  if (push.before !== run.save || push.behind) {
    return { take: false, message: 'run_stale: the branch moved while the run was going' }
  }
  if (push.saves.length !== 1) return { take: false, message: 'a run pushes one save' }
  const roots = run.def.needs.write.map(nodeOf)
  const isWritable = (path: string) => {
    if (path.split('/')[0]!.toLowerCase() === '.velloran') return false
    return roots.some(root => root === '' || path === root || path.startsWith(`${root}/`))
  }
  const paths = push.changes.flatMap(({ path, from }) => (from === undefined ? [path] : [from, path]))
  const stray = paths.find(path => !isWritable(path))
  if (stray !== undefined) return { take: false, message: `${stray} is not named under needs.write of ${run.action}` }
  keepRun(cloud.state, { ...run, made: push.head })
  return { take: true, whenBehind: 'diverged' }
}
