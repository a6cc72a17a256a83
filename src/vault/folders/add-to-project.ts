import { existsSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { basename, join, relative, resolve, sep } from 'node:path'
import { refused } from '../../base/refused.ts'
import { isInFolder, pathKey } from '../../install/path-key.ts'
import { asTransfer } from '../engine/buses.ts'
import { freeName } from '../projects/project-names.ts'
import type { ProjectRecord } from '../projects/project-record.ts'
import { loadProjects, projectOf } from '../projects/projects-file.ts'
import { copyWhole } from './copy-whole.ts'

export type Added = { ok: true; at: string; copied?: true; from?: string } | { ok: false; error: string }

/** Moves a file or folder into a project; one of another project is copied. */
export function addToProject(project: string, source: string): Promise<Added> {
  return asTransfer('import', async () => {
    try {
      return await addToProjectRun(project, source)
    } catch (error) {
      return { ok: false, error: (error as Error).message }
    }
  })
}

async function addToProjectRun(project: string, source: string): Promise<Added> {
  const file = loadProjects()
  const record = projectOf(file, project)
  if (!record) return refused('project not found')
  const from = resolve(source)
  if (source === '' || !existsSync(from)) return refused('not found')
  const folder = record.path
  if (!existsSync(folder)) return refused('the project folder is missing')
  const name = basename(from)
  if (name === '') return refused('that is a whole drive, not a file or folder')
  if (pathKey(from) === pathKey(folder)) return refused('that is the project folder itself')
  if (isInFolder(from, folder)) return { ok: true, at: relative(folder, from).split(sep).join('/') }
  if (isInFolder(folder, from)) return refused('that folder contains the project')

  const others = file.projects.filter(other => other !== record)
  const whole = others.find(other => pathKey(from) === pathKey(other.path))
  if (whole) return refused(`that is the whole project "${whole.name}"; add its files, not the project itself`)
  const owner = others.find(other => isInFolder(from, other.path))
  if (owner) return copyFrom(owner, from, folder)
  const held = others.find(other => isInFolder(other.path, from))
  return held ? refused(`that folder contains the project "${held.name}"`) : moveInto(from, folder)
}

async function copyFrom(owner: ProjectRecord, from: string, folder: string): Promise<Added> {
  const at = freeName(folder, basename(from))
  await copyWhole(from, join(folder, at))
  return { ok: true, at, copied: true, from: owner.name }
}

async function moveInto(from: string, folder: string): Promise<Added> {
  const at = freeName(folder, basename(from))
  const target = join(folder, at)
  try {
    await rename(from, target)
  } catch {
    await copyWhole(from, target)
    await rm(from, { recursive: true, force: true }).catch(() => {})
  }
  return { ok: true, at }
}
