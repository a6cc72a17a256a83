import { join } from 'node:path'
import { readRegularFile } from '../../base/files-and-folders.ts'
import { isInFolder } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { type KeptOutside, keptOutside } from './kept-outside.ts'

/**
 * The rules that held when this computer last looked. Another project in the same place has its own. Copies that this program
 * makes for a moment need none.
 */
export function rulesLastSeen(root: string): KeptOutside | undefined {
  if (isInFolder(root, vaultHost().userDataDir())) return undefined
  try {
    return keptOutside(root, 'rules', readRegularFile(join(root, QUARN_DIR, 'id')))
  } catch {
    // It has no history yet.
    return undefined
  }
}
