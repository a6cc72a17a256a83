import { join } from 'node:path'
import { lstatAt } from '../../../../base/stat-at.ts'
import { readPositionNow } from '../../../history/position.ts'
import { versionDiffQuiet } from '../../../history/version-diff.ts'
import { neverSharedTest } from '../../../never-share/is-never-shared.ts'

/**
 * Why a copy that stands behind its branch may not move on past the person's files, to the newest save here (`tip`) or on
 * the vault (`remote`); undefined when it may. Where that has a file at the place of one that is never shared, the next
 * save would take the secret for an edit, and send it.
 */
export async function secretInTheWay(root: string, newest: 'tip' | 'remote'): Promise<string | undefined> {
  const position = await readPositionNow(root)
  const target = position?.[newest]
  if (!target || target === position.revision) return undefined
  const diff = await versionDiffQuiet(root, position.revision, target)
  if (!diff.ok) return undefined
  const neverShared = neverSharedTest(root)
  const isHere = (path: string) => lstatAt(join(root, path))?.isFile() === true
  const secret = diff.files.find(
    ({ change, path, fromPath }) => (change === 'A' || fromPath) && isHere(path) && neverShared(path, false),
  )
  return (
    secret &&
    `${secret.path} is never shared from here, and the newest save has a file of that name: move yours away, then save again`
  )
}
