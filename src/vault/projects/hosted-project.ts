import { resolve } from 'node:path'
import { type Refused, refused } from '../../base/refused.ts'
import { fieldsOf } from '../cloud/json-of.ts'
import { isTeamId } from '../cloud/team-requests.ts'
import { vaultJwt } from '../cloud/vault-tokens.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { isPublished } from './projects-file.ts'

export const NOT_HOSTED = 'tags live on a hosted project: push it first (`quarn push`)'

/** A project with a cloud copy: its folder, and its repository on the vault. */
export type HostedProject = { root: string; id: string }

/** The hosted project that a folder is. Each operation refuses any other folder in words of its own. */
export function tagsRoot(folder: string, otherwise = NOT_HOSTED): ({ ok: true } & HostedProject) | Refused {
  const root = resolve(folder)
  const id = repoIdAt(root)
  return id && isPublished(folder) ? { ok: true, root, id } : refused(otherwise)
}

const projectTeams = new Map<string, string>()

/** The team that a repository belongs to, or null when that cannot be read now. */
export async function projectTeamOf(repository: string): Promise<string | null> {
  const known = projectTeams.get(repository)
  if (known) return known
  const token = await vaultJwt(repository).catch(() => null)
  const { team } = fieldsOf(Buffer.from(token?.split('.')[1] ?? '', 'base64url').toString('utf8'))
  if (!isTeamId(team)) return null
  projectTeams.set(repository, team)
  return team
}

export function resetForTests(): void {
  projectTeams.clear()
}
