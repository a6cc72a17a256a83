import { join } from 'node:path'
import { identity } from '../install/install-identity.ts'

let own: string | undefined

/** Where the library lies, on Windows the same for everybody on the computer. */
export function vaultPaths(): { vaultDir: string; blobsDir: string; dbFile: string } {
  const vaultDir = own ?? `C:\\ProgramData\\${identity().knowledgeData}\\vault`
  return { vaultDir, blobsDir: join(vaultDir, 'blobs'), dbFile: join(vaultDir, 'vault.db') }
}

export function setVaultDirForTests(folder: string | undefined): void {
  own = folder
}
