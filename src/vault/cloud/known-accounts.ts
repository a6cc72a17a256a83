import { join } from 'node:path'
import { readFields } from '../../base/json-file.ts'
import { words } from '../../base/json-of.ts'
import { getBaseDataDir } from '../../install/base-data-folder.ts'
import { writePrivate } from './owner-only-files.ts'

const KEPT = 100

/** Whose a credential turned out to be, by its fingerprint; it may have come to this computer in one terminal only. */
export function knownAccount(fingerprint: string): string | undefined {
  return words(readFields(accountsFile())[fingerprint])
}

export function noteAccount(fingerprint: string, account: string): void {
  if (fingerprint === '' || knownAccount(fingerprint) === account) return
  const others = Object.entries(readFields(accountsFile())).filter(([one]) => one !== fingerprint)
  try {
    const kept = [...others, [fingerprint, account]].slice(-KEPT)
    writePrivate(accountsFile(), JSON.stringify(Object.fromEntries(kept)), { flush: false })
  } catch {
    // What waits for this account then waits until the credential is there again.
  }
}

function accountsFile(): string {
  return join(getBaseDataDir(), 'credential-accounts.json')
}
