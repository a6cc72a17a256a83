import { statfsSync } from 'node:fs'
import { vaultHost } from '../../src/install/vault-host.ts'

const FULL = /(?:ENOSPC|EDQUOT): [^,]*(?:, \w+)?(?: '[^']*')?|no space left on this disk/g

/** A text in which the system's words for a full disk are a person's, with what to do. */
export function fullDiskPlain(text: string): string {
  return text.replace(
    FULL,
    () => `the disk${isDataFull() ? ` that holds ${dataFolder()}` : ''} is full: make room there`,
  )
}

/** Whether the disk is meant that keeps what we know of the projects, which people don't think of. */
function isDataFull(): boolean {
  try {
    return statfsSync(dataFolder()).bavail === 0
  } catch {
    return false
  }
}

function dataFolder(): string {
  return vaultHost().userDataDir()
}
