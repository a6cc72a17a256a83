import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { readFields, writeJsonAtomic } from '../../base/json-file.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { isTeamId } from '../cloud/team-requests.ts'
import { SIGN_IN_FIRST, whyNoToken } from '../cloud/vault-requests.ts'
import { mintRefused, signInKnown, tokenPayload, vaultJwt } from '../cloud/vault-tokens.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { isPublished } from './projects-file.ts'
import { otherHistoryWords } from './strange-history.ts'

const NOT_HOSTED = 'tags live on a hosted project: push it first (`quarn push`)'
const TEAM_UNKNOWN = "this project's team could not be read (offline, or signed out)"

/** A project with a cloud copy: its folder, and its repository on the vault. */
export type HostedProject = { root: string; id: string }

/** The hosted project that a folder is. Each operation refuses any other folder in words of its own. */
export function tagsRoot(folder: string, otherwise = NOT_HOSTED): ({ ok: true } & HostedProject) | Refused {
  const root = resolve(folder)
  const id = repoIdAt(root)
  if (!id || !isPublished(root)) return refused(otherwise)
  const otherHistory = otherHistoryWords(root)
  return otherHistory ? refused(otherHistory) : { ok: true, root, id }
}

const projectTeams = new Map<string, string>()

/**
 * The team that a repository belongs to, or null when that cannot be read. While the cloud is out of reach it is the
 * one last read on this machine, so that posts can wait for it.
 */
export async function projectTeamOf(repository: string): Promise<string | null> {
  const known = projectTeams.get(repository)
  if (known) return known
  const token = await vaultJwt(repository).catch(() => null)
  if (token === null) return mayOpen(repository) ? lastTeamOf(repository) : null
  const { team } = tokenPayload(token)
  if (!isTeamId(team)) return null
  projectTeams.set(repository, team)
  if (lastTeamOf(repository) !== team) keepTeam(repository, team)
  return team
}

/** Why the team could not be read; `so` tells what that means for what was asked. */
export function teamUnknown(repository: string | null, so?: string): Refused {
  // The cloud's own words to somebody who was taken off a project.
  if (repository && signInKnown() && mintRefused(repository)) return refused('no such project, or you are not on it')
  return refused(so ? `${TEAM_UNKNOWN}: ${so}` : TEAM_UNKNOWN)
}

/** Whether nothing says that this person is signed out, or kept off the project. */
function mayOpen(repository: string): boolean {
  return whyNoToken(repository) !== SIGN_IN_FIRST
}

function lastTeamOf(repository: string): string | null {
  const team = readFields(teamsFile())[repository]
  return isTeamId(team) ? team : null
}

function keepTeam(repository: string, team: string): void {
  try {
    mkdirSync(boardsDir(), { recursive: true })
    withFileLock(teamsFile(), () => {
      writeJsonAtomic(teamsFile(), { ...readFields(teamsFile()), [repository]: team })
    })
  } catch {}
}

/** Where this machine keeps what it needs of team boards. */
export function boardsDir(): string {
  return join(vaultHost().userDataDir(), 'boards')
}

function teamsFile(): string {
  return join(boardsDir(), 'project-teams.json')
}

export function resetForTests(): void {
  projectTeams.clear()
}
