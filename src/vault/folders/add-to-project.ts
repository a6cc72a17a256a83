import { existsSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { basename, join, relative, resolve, sep } from 'node:path'
import { freeName } from '../../base/free-name.ts'
import { isFolder } from '../../base/is-folder.ts'
import { refused } from '../../base/refused.ts'
import { isInFolder, pathKey } from '../../install/path-key.ts'
import { asTransfer } from '../engine/live-transfers.ts'
import { neverSharedByName } from '../never-share/is-never-shared.ts'
import { loadProjects, projectOf } from '../projects/projects-file.ts'
import { copyForGood, copyWhole, deleteCopied } from './copy-whole.ts'

type Added = { ok: true; at: string; copied?: true; from?: string } | { ok: false; error: string }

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
  const held = others.find(other => isInFolder(other.path, from))
  if (held && !owner) return refused(`that folder contains the project "${held.name}"`)

  const at = freeName(folder, name)
  const isNeverShared = neverSharedByName(folder)
  if (isNeverShared(name, isFolder(from)) && !isNeverShared(at, isFolder(from)))
    return refused(`"${name}" is there already and never shared, but "${at}" would be: rename it first`)
  if (owner) {
    await copyWhole(from, join(folder, at))
    return { ok: true, at, copied: true, from: owner.name }
  }
  await moveTo(join(folder, at), from)
  return { ok: true, at }
}

async function moveTo(target: string, from: string): Promise<void> {
  try {
    await rename(from, target)
  } catch {
    const since = await copyForGood(from, target)
    await deleteCopied(from, target, since).catch(() => {})
  }
}
