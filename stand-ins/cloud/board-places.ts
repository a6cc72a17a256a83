import { SLASHES_AROUND } from '../../src/base/text-ends.ts'
import type { VaultBranch } from '../store/vault-side.ts'
import type { Cloud } from './cloud-context.ts'
import { text } from './http/answer.ts'
import type { Level, Place } from './state/board.ts'
import { projectById, projectsOfTeam } from './state/projects.ts'

/** Where a thread is, from either way to name it. Undefined for a project of another team. */
export function placeOf(
  cloud: Cloud,
  team: string,
  on: Record<string, unknown>,
  branch: string | null,
): Place | undefined {
  const { level, label } = on
  const key = text(on.key)
  const given = text(on.project) || key.split(':')[0]!
  if (level === 'team' || given === '') return { level: 'team', key: '' }
  const project = projectById(cloud.state, given.toLowerCase())
  if (!project || project.team !== team) return undefined
  const path = (text(on.path) || key.slice(given.length + 1)).replace(SLASHES_AROUND, '')
  if (path === '') return { level: 'project', key: project.id }
  const known = level === 'folder' || level === 'file' ? (level as Level) : levelOfPath(cloud, project.id, path, branch)
  // Everybody finds the thread by its label: a writer may spell the path another way, not name another one.
  const isSame = text(label).toLowerCase() === path.toLowerCase()
  return { level: known, key: `${project.id}:${path}`, label: isSame ? text(label) : path }
}

export function projectOfPlace({ key }: Place): string | undefined {
  return key === '' ? undefined : key.split(':')[0]
}

/** The branch that a writer was on; at the team's own thread it may be one of any project. */
export function branchOnBoard(
  cloud: Cloud,
  team: string,
  place: Place,
  id: string,
): { project: string; branch: VaultBranch } | undefined {
  const own = projectOfPlace(place)
  const projects = own === undefined ? projectsOfTeam(cloud.state, team).map(({ id }) => id) : [own]
  for (const project of id === '' ? [] : projects) {
    const branch = cloud.vault.repository(project)?.branch(id.toLowerCase())
    if (branch) return { project, branch }
  }
  return undefined
}

function levelOfPath(cloud: Cloud, project: string, path: string, branch: string | null): Level {
  const saves = cloud.vault.repository(project)
  const latest = (saves?.branch(branch ?? 'main') ?? saves?.branch('main'))?.latest
  const isFolder = latest !== undefined && !saves?.file(latest, path) && saves?.folder(latest, path) !== undefined
  return isFolder ? 'folder' : 'file'
}
