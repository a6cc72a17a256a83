import { join } from 'node:path'
import { readableText } from '../../../base/readable-text.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { isInFolder } from '../../../install/path-key.ts'
import { vaultHost } from '../../../install/vault-host.ts'
import { DOT, repoIdAt } from '../../engine/vault-paths.ts'
import { readPosition } from '../../history/position.ts'
import { projectStatusQuiet } from '../../history/project-status.ts'
import { vaultBranch } from '../../history/read-branches.ts'
import { keptOutside } from '../../never-share/kept-outside.ts'
import { tellNext } from '../../turns/left-behind.ts'
import { diskHashes, savedHashes } from './file-hashes.ts'
import { setAsideFiles, setAsideWords } from './set-aside.ts'

/**
 * Beside an older history, as after a backup of it was put back, files that others have deleted since look like new ones of this
 * person's, and the next save would bring them back for everybody. They go aside, and the person is told.
 */
export async function setLeftoversAside(root: string): Promise<void> {
  const [save] = cameOutside(root).read() ?? []
  if (save === undefined || save === cameInside(root)) return
  const leftovers = await leftoversOf(root, save)
  // Without the cloud nobody can tell which they are: whoever comes next asks again.
  if (!leftovers) return
  trustHistory(root)
  const { run } = setAsideFiles(root, leftovers)
  if (run.files.length > 0) tellNext(root, setAsideWords(run))
}

/** Notes with which save the files here came, in the copy's history and where that outlasts whatever replaces it. */
export async function noteSaveOfFiles(root: string): Promise<void> {
  // Copies that this program makes for a moment need none.
  if (isInFolder(root, vaultHost().userDataDir())) return
  const save = (await readPosition(root))?.revision
  if (!save || save === cameInside(root)) return
  try {
    replaceFile(join(root, DOT, CAME), save, { flush: false })
    trustHistory(root)
  } catch {
    // As on a full disk: the one before tells of most files, too.
  }
}

const CAME = 'velloran-came'

const cameInside = (root: string) => readableText(join(root, DOT, CAME))
const cameOutside = (root: string) => keptOutside(root, 'came', repoIdAt(root) ?? '')

/** From now on the history that lies here counts as the copy's own. */
export function trustHistory(root: string): void {
  const save = cameInside(root)
  if (save || cameOutside(root).read()) cameOutside(root).write(save ? [save] : [])
}

/** The new files here that are as that save has them, and that the newest save in the cloud has no more. */
async function leftoversOf(root: string, save: string): Promise<string[] | undefined> {
  const status = await projectStatusQuiet(root)
  const branch = (await readPosition(root))?.branchId
  if (!status.ok || !branch) return undefined
  const added = status.files.flatMap(({ change, rel }) => (change === 'A' ? [rel] : []))
  if (added.length === 0) return []
  const { latest } = await vaultBranch(repoIdAt(root) ?? '', branch).catch(() => ({ latest: undefined }))
  const [then, now] = [await savedHashes(root, save, added), latest && (await savedHashes(root, latest, added))]
  if (!then || !now) return undefined
  const here = await diskHashes(root, added)
  return added.filter(path => then.has(path) && then.get(path) === here.get(path) && !now.has(path))
}
