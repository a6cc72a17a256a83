import { isAbsolute, relative, resolve, sep } from 'node:path'
import { isId } from '../../base/ids.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { SLASHES_AROUND } from '../../base/texts.ts'
import type { HostedProject } from '../projects/hosted-project.ts'
import type { BoardThread } from './board-records.ts'

/** Where a caller points; with nothing set it is the team's thread. */
export type ThreadTarget = {
  /** A thread as the board names it. */
  place?: Pick<BoardThread, 'level' | 'key' | 'label'>
  /** The project's own thread; on a team's board, the project's repository id. */
  project?: boolean | string
  /** A file or folder of the project. */
  path?: string
}

/** The same as the board takes it; empty for the team's thread. */
export type WireTarget = { project?: string; path?: string; level?: string; key?: string; label?: string }
type TargetFound = { ok: true; on: WireTarget } | Refused

/** The board's name for a target in a project's folder. */
export function threadOn({ root, id }: HostedProject, { place, project, path }: ThreadTarget): TargetFound {
  if (place) return placed(place)
  if (path !== undefined && project) {
    return refused('label a post with the project or with a path in it, not both')
  }
  if (project) return { ok: true, on: { project: id } }
  if (path === undefined) return { ok: true, on: {} }
  const inside = relative(root, resolve(root, path))
  if (inside === '' || inside === '..' || inside.startsWith(`..${sep}`) || isAbsolute(inside)) {
    return refused(`${path} is not inside this project`)
  }
  return { ok: true, on: { project: id, path: inside.split(sep).join('/') } }
}

/** The board's name for a target where no project's folder is at hand. */
export function threadOnTeam({ place, project, path }: ThreadTarget): TargetFound {
  if (place) return placed(place)
  if (!project) {
    if (path === undefined) return { ok: true, on: {} }
    return refused('a file or folder is labelled with its project too: name the project')
  }
  if (!isId(project)) return refused(`${project} is not a project's id`)
  if (path === undefined) return { ok: true, on: { project } }
  const inside = path.replaceAll('\\', '/').replace(SLASHES_AROUND, '')
  if (inside.split('/').some(segment => ['', '.', '..'].includes(segment))) {
    return refused(`${path} is not a file or folder of the project`)
  }
  return { ok: true, on: { project, path: inside } }
}

/** What kept copies of threads are found by. */
export function targetName(on: WireTarget): string {
  return JSON.stringify(on)
}

/** The fields of a target that a read sends. */
export function targetQuery({ label: _, ...fields }: WireTarget): URLSearchParams {
  return new URLSearchParams(fields)
}

function placed({ level, key, label }: NonNullable<ThreadTarget['place']>): TargetFound {
  return { ok: true, on: level === 'team' ? {} : { level, key, ...(label !== undefined && { label }) } }
}
