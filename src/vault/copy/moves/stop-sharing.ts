import { join } from 'node:path'
import { type Refused, refused } from '../../../base/refused.ts'
import { statAt } from '../../../base/stat-at.ts'
import { ignoreRulesOf, setIgnoreRules } from '../../never-share/edit-never-share.ts'
import { neverSharedTest } from '../../never-share/is-never-shared.ts'
import { keepNeverShare } from '../../never-share/keep-never-share.ts'
import { walkFiles } from '../../never-share/local-walk.ts'
import { lockEssentials } from '../../never-share/lock-block.ts'
import { DOT_IGNORE } from '../../never-share/never-share-list.ts'
import { type SaveResult, saveCycle } from '../cycle/save-cycle.ts'
import { savedHashes } from '../view/saved-files.ts'

/** `left` are the files that were shared until now. */
type StoppedSharing = SaveResult & { left?: string[] }

/** Takes a file or folder out of what the project shares, from a new save on. It stays on this disk. */
export async function stopSharing(root: string, path: string): Promise<StoppedSharing | Refused> {
  const onDisk = statAt(join(root, path))
  if (!onDisk) return refused(`${path} is not here`)
  const here = onDisk.isDirectory() ? walkFiles(root, path, () => false) : [path]
  const saved = await savedHashes(root, undefined, here)
  if (!saved) return refused('what the last save holds could not be read')
  const left = here.filter(file => saved.has(file))
  await addRule(root, path, onDisk.isDirectory())
  const message = `${path} is shared no more`
  return { ...(await saveCycle(root, message, { only: [...left, DOT_IGNORE], leaving: left, yes: true })), left }
}

async function addRule(root: string, path: string, isFolder: boolean): Promise<void> {
  if (neverSharedTest(root)(path, isFolder)) return
  const rule = `/${path}${isFolder ? '/' : ''}`
  const { rules, exists } = await ignoreRulesOf(root)
  if (!exists) await setIgnoreRules(root, [...rules, rule])
  keepNeverShare(root, [rule])
  await lockEssentials(root)
}
