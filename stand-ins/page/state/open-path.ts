import { insideOf } from '../paths.ts'
import { addFolder } from './add-project.ts'
import { showInFolder } from './open-in-program.ts'
import { openProject } from './open-project.ts'
import { go } from './place.ts'
import { projects } from './projects.ts'

/** Shows what was opened with Velloran from outside: a file or folder of a project, or a folder that may become one. */
export async function openPath({ path, isDir }: { path: string; isDir: boolean }): Promise<void> {
  const owner = projects.peek()?.projects.find(one => insideOf(one.path, path) !== undefined)
  if (owner) {
    openProject(owner.path)
    const inside = insideOf(owner.path, path)!
    if (inside !== '') go(isDir ? 'files' : 'changes', isDir ? { folder: inside } : { file: inside })
  } else if (isDir) {
    await addFolder([path])
  } else {
    showInFolder(path)
  }
}
