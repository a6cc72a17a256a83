/*
 * Turns a chosen folder into a project, unless it is one already, then brings the given files and
 * folders into it one after another. The checks that can refuse come first; after them the folder
 * is made, added as a project and named, and only then filled. A path that cannot be moved does
 * not stop those after it, and the first failure is the one reported.
 */
import { existsSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import { isFolder } from '../../base/is-folder.ts'
import { makeFolders } from '../../base/make-folders.ts'
import { refused } from '../../base/refused.ts'
import { pathKey, realPlace } from '../../install/path-key.ts'
import { loadProjects, projectOf } from '../projects/projects-file.ts'
import { addFolder } from './add-folder.ts'
import { addToProject } from './add-to-project.ts'
import { rootClash } from './folder-refusal.ts'
import { renameProject } from './rename-project.ts'

/** `adopted` says that the folder was no project before; `error` is the first thing that could not be moved. */
type FromPaths =
  | { ok: true; path: string; adopted: boolean; moved: number; error?: string }
  | { ok: false; error: string; path?: string }

/** Makes, or takes, a folder as a project and moves files and folders into it. */
export async function projectFromPaths(folder: string, paths: string[], name?: string): Promise<FromPaths> {
  const path = realPlace(folder.trim())
  // For a root such as `/`, `dirname` gives back the same path, so a whole drive is turned down
  // like an empty choice.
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
  // With nothing moved the answer is a failure, yet it carries `path`, because the folder is a
  // project by now. If two of three paths went in, it is a success with `moved: 2` and an `error`.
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
  // Starting with the project's own key keeps the folder from being moved into itself; a path
  // given twice is also taken once.
  const seen = new Set([pathKey(project)])
  const failures: string[] = []
  let moved = 0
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
