import { NO_SAVE } from '../store/saves.ts'
import { withdrawRuns } from './actions/runs.ts'
import type { Cloud } from './cloud-context.ts'
import { type Answer, type Ask, ok, refuse } from './http/answer.ts'
import type { Route } from './http/routes.ts'
import { byRepository, type Entered } from './scoped-tokens.ts'
import type { VaultBranch, VaultRepository } from './vault-types.ts'

export const branches: Route[] = [
  byRepository('GET', '/branches', listBranches),
  byRepository('GET', '/branches/:branch', readBranch),
  byRepository('DELETE', '/branches/:branch', deleteBranch),
]

function listBranches(_cloud: Cloud, ask: Ask, { saves }: Entered): Answer {
  const name = ask.query.get('name')
  if (name === null) return ok({ branches: saves.branches().map(told) })
  const branch = saves.branches().find(branch => branch.name === name && !branch.deleted)
  return branch ? ok({ branch: told(branch) }) : noBranch()
}

function readBranch(_cloud: Cloud, ask: Ask, { saves }: Entered): Answer {
  const branch = saves.branch(ask.params.branch!)
  return branch && !branch.deleted ? ok({ branch: told(branch) }) : noBranch()
}

function deleteBranch(cloud: Cloud, ask: Ask, { saves, access, project }: Entered): Answer {
  const branch = saves.branch(ask.params.branch!)
  if (!branch || branch.deleted) return noBranch()
  if (access.role !== 'write') return refuse(403, 'no_write', 'you can read this project but not change it')
  if (branch.name === 'main') return refuse(409, 'default', 'main is the default branch, which stays')
  saves.deleteBranch(branch.id)
  withdrawRuns(cloud, project.id, branch.id)
  cloud.bells.ring(project.id, { kind: 'branch-deleted', branch: branch.id, name: branch.name })
  return ok()
}

function told({ id, name, latest, number, deleted, start }: VaultBranch): Record<string, unknown> {
  const stack = start ? [{ branch: start.branch, revision: start.save }] : []
  return { id, name, latest: latest ?? NO_SAVE, number, deleted, stack }
}

function noBranch(): Answer {
  return refuse(404, 'no_branch', 'the vault has no such branch')
}

/** A branch by id or name; none named is the default branch. */
export function branchNamed(saves: VaultRepository, name: string | null): VaultBranch | undefined {
  const branch = saves.branch(name ?? 'main')
  return branch?.deleted ? undefined : branch
}
