import { resolve } from 'node:path'
import { isId } from '../../base/ids.ts'
import type { Refused } from '../../base/refused.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'

/** What a runner serves and a secret belongs to: one project, by its repository id, or a whole team. */
export type RunnerPlace = { project: string } | { team: string }

/** A place as people and the page name it: a project also by its folder. */
export type AskedPlace = { project?: string; team?: string }

export const NOT_PUBLISHED: Refused = {
  ok: false,
  code: 'not_published',
  error: 'this project has no repository yet: push it first (`quarn push`)',
}

const TEAM_ID = /^[A-Za-z0-9_-]{1,128}$/

/** The place that is asked for; nothing for a project that is not published or a team that can't be one. */
export function runnerPlaceOf(asked: AskedPlace): RunnerPlace | null {
  if (asked.team !== undefined) return TEAM_ID.test(asked.team) ? { team: asked.team } : null
  const project = asked.project === undefined ? null : runProjectOf(asked.project)
  return project === null ? null : { project }
}

export const secretPlace = runnerPlaceOf

/** The repository id of a project named by its folder or by that id; nothing for one that is not in the cloud. */
export function runProjectOf(project: string): string | null {
  if (isId(project)) return project
  const root = resolve(project)
  const known = projectOf(projectsNow(), root)
  // The engine gives a copy its id long before the cloud hears of it.
  return known && !known.vaultAt ? null : repoIdAt(root)
}

/** The place in an address of the account API. */
export function placeQuery(place: RunnerPlace): string {
  return 'team' in place ? `team=${encodeURIComponent(place.team)}` : `project=${place.project}`
}
