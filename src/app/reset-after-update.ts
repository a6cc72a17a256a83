import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { identity } from '../install/install-identity.ts'
import { forgetBootLook } from './boot-look.ts'
import { bootStep } from './boot-steps.ts'

const PAGE_STORAGE = ['Local Storage', 'Session Storage', 'IndexedDB', 'Service Worker', 'shadercache']

let updatedFromVersion: string | null = null

/** The version that ran here before this one, when this start is the first after an update. */
export function updatedFrom(): string | null {
  return updatedFromVersion
}

/**
 * After a change of version, pages begin anew: what they stored goes, and with it the main settings that lie in
 * `applicationData`. Answers whether the platform has to forget what pages stored, too.
 */
export function resetAfterVersionChange(version: string, applicationData: string): boolean {
  const data = getBaseDataDir()
  const noted = join(data, '.installed-version')
  let wiped = false
  try {
    const before = existsSync(noted) ? readFileSync(noted, 'utf8').trim() : null
    if (before === version) return false
    console.log(`[factory-reset] version change: ${before} -> ${version}, wiping`)
    updatedFromVersion = before || null
    for (const name of PAGE_STORAGE) {
      try {
        rmSync(join(data, name), { recursive: true, force: true })
      } catch {}
    }
    bootStep('factory-reset storage dirs removed')
    wiped = true
    rmSync(join(data, 'Preferences'), { force: true })
    rmSync(join(applicationData, identity().appData, 'settings.json'), { force: true })
    forgetBootLook()
    writeFileSync(noted, version)
  } catch (error) {
    console.error('[factory-reset] failed:', error)
  }
  return wiped
}

export function resetForTests(): void {
  updatedFromVersion = null
}
