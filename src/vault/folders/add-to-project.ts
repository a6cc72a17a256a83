/*
 * Brings files and folders into a project, either one at a time or as a list that may first turn a
 * folder into a project. Each source runs through a chain of refusals that touch nothing on disk;
 * only then is a free name chosen and the source renamed into place, or copied if another project
 * owns it. Failures come back as `{ ok: false, error }`, and the list version counts successes and
 * reports the first failure.
 */
import { existsSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { freeName, isFolder, makeFolders } from '../../base/files-and-folders.ts'
import { refused } from '../../base/refused.ts'
import { isInFolder, pathKey, realPlace } from '../../install/path-key.ts'
import { asTransfer } from '../engine/transfers.ts'
import { DOT, DOT_KELM } from '../engine/vault-paths.ts'
import { neverSharedByName } from '../never-share/is-never-shared.ts'
import { loadProjects, projectOf } from '../projects/projects-file.ts'
import { addFolder } from './add-folder.ts'
import { rootClash } from './folder-refusal.ts'
import { renameProject } from './rename-project.ts'
import { copyForGood, copyWhole, deleteCopied } from './whole-folders.ts'

/**
 * `at` is the place inside the project, written with forward slashes when the source was there
 * already. `copied` and `from` are set only when the original stays in another project, which
 * `from` names.
 */
type Added = { ok: true; at: string; copied?: true; from?: string } | { ok: false; error: string }

/** Moves a file or folder into a project; one of another project is copied. */
export function addToProject(project: string, source: string): Promise<Added> {
  return asTransfer('import', async () => {
    try {
      // The `await` matters: without it a rejected promise would leave this `try` before its
      // `catch` could turn it into an answer.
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
  // An empty source is tested by itself, as `resolve('')` gives the working directory, which
  // exists.
  if (source === '' || !existsSync(from)) return refused('not found')
  const folder = record.path
  if (!existsSync(folder)) return refused('the project folder is missing')
  const name = basename(from)
  if (name === '') return refused('that is a whole drive, not a file or folder')
  // In a new project it would be taken up, whoever made it.
  if ([DOT, DOT_KELM].includes(name.toLowerCase())) return refused('that is the history of another project')
  if (pathKey(from) === pathKey(folder)) return refused('that is the project folder itself')
  // This comes before the look at other projects, so nothing already inside is renamed or copied;
  // `art/a.png` in the project just answers `art/a.png`.
  if (isInFolder(from, folder)) return { ok: true, at: relative(folder, from).split(sep).join('/') }
  if (isInFolder(folder, from)) return refused('that folder contains the project')

  const others = file.projects.filter(other => other !== record)
  // A project's own folder is looked for first, because the messages for its parts and for folders
  // around it differ.
  const whole = others.find(other => pathKey(from) === pathKey(other.path))
  if (whole) return refused(`that is the whole project "${whole.name}"; add its files, not the project itself`)
  const owner = others.find(other => isInFolder(from, other.path))
  const held = others.find(other => isInFolder(other.path, from))
  // A loose folder around another project would take that project along when moved. If the source
  // has an owner it is only copied, so the inner project keeps its place and no refusal is needed.
  if (held && !owner) return refused(`that folder contains the project "${held.name}"`)

  const at = freeName(folder, name)
  const isNeverShared = neverSharedByName(folder)
  // A taken name gets a suffix, which can slip past a pattern: with `secrets.txt` on the list,
  // `secrets-2.txt` would be shared. With `.env*`, `.env-2` is still covered and goes through.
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
    // A rename can't cross drives, so any failure here falls back to copying and then deleting the
    // original.
    await rename(from, target)
  } catch {
    const since = await copyForGood(from, target)
    // The copy has arrived by now, so a failed deletion doesn't turn the move into an error.
    await deleteCopied(from, target, since).catch(() => {})
  }
}

/** `adopted` says that the folder was no project before; `error` is the first thing that could not be moved. */
type FromPaths =
  | { ok: true; path: string; adopted: boolean; moved: number; error?: string }
  | { ok: false; error: string; path?: string }

/** Makes, or takes, a folder as a project and moves files and folders into it. */
export async function projectFromPaths(folder: string, paths: string[], name?: string): Promise<FromPaths> {
  const path = realPlace(folder.trim())
  // Only a root is its own parent, so this turns down `/` as well as a blank folder.
  if (folder.trim() === '' || dirname(path) === path) return refused('choose a folder for this project first')
  if (existsSync(path) && !isFolder(path)) return refused('that is a file, not a folder')
  const file = loadProjects()
  const adopted = !projectOf(file, path)
  // Before the folder is made, which would stay in the other project.
  const refusal = (adopted && rootClash(file, path)) || makeFolder(path)
  if (refusal) return refused(refusal)
  if (adopted) {
    const added = await addFolder(path)
    if (!added.ok) return added
    if (name?.trim()) await renameProject(path, name)
  }
  const { moved, failures } = await moveAll(path, paths)
  const [error] = failures
  if (error === undefined) return { ok: true, path, adopted, moved }
  // With nothing moved the answer is a failure, yet it carries `path`, since the project itself
  // exists by then. With at least one success it is `ok` with the first error beside it.
  return moved === 0 ? { ok: false, path, error } : { ok: true, path, adopted, moved, error }
}

function makeFolder(path: string): string | undefined {
  try {
    makeFolders(path)
    return undefined
  } catch (error) {
    return `could not make ${basename(path)}: ${(error as Error).message}`
  }
}

async function moveAll(project: string, paths: string[]): Promise<{ moved: number; failures: string[] }> {
  // Starting with the project's own key makes the project folder, if listed, a silent skip instead
  // of a failure.
  const seen = new Set([pathKey(project)])
  const failures: string[] = []
  let moved = 0
  // Empty entries go before `resolve`, which would turn them into the working directory. The
  // sources are taken one after another, so each free name is chosen with the earlier arrivals in
  // place.
  for (const path of paths.filter(given => given !== '').map(given => resolve(given))) {
    const key = pathKey(path)
    if (seen.has(key)) continue
    seen.add(key)
    const added = await addToProject(project, path)
    if (added.ok) moved++
    else failures.push(`${basename(path)}: ${added.error}`)
  }
  return { moved, failures }
}
