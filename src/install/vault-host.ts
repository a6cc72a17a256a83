import { getBaseDataDir } from './base-data-folder.ts'
import { desktopPlatform } from './desktop-platform.ts'

/** Where the vault code keeps its data in this process, and what it may do there. */
type VaultHost = {
  userDataDir(): string
  trash(path: string): Promise<void>
  /** Whether this process may ask the file-search engine for files. */
  canQueryEngine(): boolean
}

const desktopHost: VaultHost = {
  userDataDir: () => desktopPlatform()?.userDataDir() ?? getBaseDataDir(),
  async trash(path) {
    await desktopPlatform()?.trash(path)
  },
  canQueryEngine: () => true,
}

const headlessHost: VaultHost = {
  userDataDir: () => process.env.VELLORAN_USER_DATA || getBaseDataDir(),
  async trash(path) {
    throw new Error(
      `Refusing to trash ${path}: no OS Recycle Bin outside the desktop app. Delete it from the app, or call setVaultHost() with a host that defines what trash should mean here.`,
    )
  },
  canQueryEngine: () => false,
}

let host: VaultHost | undefined

export function vaultHost(): VaultHost {
  host ??= desktopPlatform() ? desktopHost : headlessHost
  return host
}

/** Puts a host in place of the built-in ones, for a process that means something else by its data folder or trash. */
export function setVaultHost(own: VaultHost | undefined): void {
  host = own
}
