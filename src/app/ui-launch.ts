import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { entriesOf } from '../base/folder-entries.ts'
import { removeWhole } from '../base/remove-whole.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { clientVersion } from '../vault/cloud/client-identity.ts'
import { dropPointer, noteBroken, readPointer, type UiPointer, writePointer } from './ui-pointer.ts'

const TRIES = 2

let serving: string | null = null

/**
 * The folder of the downloaded interface to serve in this run, or null for the one that came with the application. One
 * whose page did not come up in two starts is given up. Called once, at the start.
 */
export function chooseUiAtLaunch(): string | null {
  try {
    serving = chosen()
  } catch (error) {
    console.error("[ui-update] the pointer could not be read or written; the installer's copy:", error)
    serving = null
  }
  for (const entry of entriesOf(getBaseDataDir())) {
    if (!entry.isDirectory() || !entry.name.startsWith('ui-') || entry.name === nameOf(serving)) continue
    // The start does not wait for thousands of old files.
    removeWhole(join(getBaseDataDir(), entry.name)).catch(() => {})
  }
  return serving
}

/** The downloaded interface that this run serves. */
export function servedUi(): string | null {
  return serving
}

/** Called when the page has come up: its build may be served again. */
export function noteUiBootSucceeded(): void {
  try {
    const pointer = readPointer()
    if (pointer && pointer.booting !== 0) writePointer({ ...pointer, booting: 0 })
  } catch {}
}

function chosen(): string | null {
  const pointer = readPointer()
  if (!pointer) return null
  const { dir, build, appVersion, booting } = pointer
  const folder = join(getBaseDataDir(), dir)
  if (appVersion !== clientVersion()) {
    console.log(
      `[ui-update] the downloaded UI was staged by ${appVersion}, this is ${clientVersion()}: the installer's copy, and a fresh download`,
    )
  } else if (booting >= TRIES) {
    console.error(`[ui-update] downloaded UI ${build} failed to boot twice, reverting to the bundled copy`)
    noteBroken(build)
  } else if (existsSync(join(folder, 'index.html'))) {
    countTry(pointer)
    return folder
  }
  dropPointer()
  return null
}

/** A disk that is full must not cost the newer interface. */
function countTry(pointer: UiPointer): void {
  try {
    writePointer({ ...pointer, booting: pointer.booting + 1 })
  } catch (error) {
    console.warn(`[ui-update] this start is not counted: ${(error as Error).message}`)
  }
}

function nameOf(folder: string | null): string | null {
  return folder && basename(folder)
}

export function resetForTests(): void {
  serving = null
}
