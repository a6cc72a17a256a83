import { existsSync } from 'node:fs'
import { hasDot } from '../engine/vault-paths.ts'
import type { ProjectRecord } from './project-record.ts'

/** Why a project is not where it was. The folder in which its drive appears may stay, empty, when the drive goes. */
export function whyAway({ path, repoId }: Readonly<ProjectRecord>): string | undefined {
  if (!existsSync(path)) return 'folder not found'
  if (!repoId || hasDot(path)) return undefined
  return 'its history is not in this folder now: if it lies on a drive that was taken out, connect that again'
}
