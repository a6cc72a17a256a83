import { afterEach } from 'vitest'
import { resetForTests as forgetBlobs } from '../../src/captures/blob-files.ts'
import { closeVault, openVault, setVaultDirForTests, vaultPaths } from '../../src/captures/database.ts'
import { forgetCachedKey, holdKey } from '../../src/captures/library-key.ts'
import { tempFolder } from './temp-folder.ts'

/** Opens an empty library for one test. */
export function newLibrary(folder = tempFolder('library')): ReturnType<typeof vaultPaths> {
  setVaultDirForTests(folder)
  openWith(1)
  return vaultPaths()
}

/** Opens the same one again, as another run of the application would. */
export function openWith(key: number): void {
  closeVault()
  forgetBlobs()
  holdKey(Buffer.alloc(32, key))
  openVault()
}

export function closesLibraries(): void {
  afterEach(() => {
    closeVault()
    forgetCachedKey()
    forgetBlobs()
    setVaultDirForTests(undefined)
  })
}
