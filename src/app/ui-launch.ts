import { createHash } from 'node:crypto'
import { existsSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { entriesOf } from '../base/files-and-folders.ts'
import { readJsonOr } from '../base/json-file.ts'
import { asFields } from '../base/json-of.ts'
import { removeWhole } from '../base/remove-whole.ts'
import { replaceFile } from '../base/replace-file.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { clientVersion } from '../vault/cloud/client-identity.ts'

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

/** Which downloaded interface the next start serves. */
type UiPointer = {
  v: 1
  /** Its folder's name. */
  dir: string
  build: string
  /** The version of the application that fetched it. */
  appVersion: string
  /** How many starts tried it without its page coming up. */
  booting: number
}

/** The folder of a build, within the data folder. */
export function folderOf(build: string): string {
  return `ui-${createHash('sha256').update(build).digest('hex').slice(0, 20)}`
}

function readPointer(): UiPointer | null {
  const { v, dir, build, appVersion, booting } = asFields(readJsonOr<unknown>(pointerFile(), null))
  if (v !== 1 || typeof dir !== 'string' || !/^ui-[0-9a-f]{20}$/.test(dir)) return null
  if (typeof build !== 'string' || typeof appVersion !== 'string') return null
  return { v, dir, build, appVersion, booting: Number.isInteger(booting) ? (booting as number) : 0 }
}

export function writePointer(pointer: UiPointer): void {
  replaceFile(pointerFile(), JSON.stringify(pointer))
}

function dropPointer(): void {
  rmSync(pointerFile(), { force: true })
}

/** The build that the next start will serve, if this version fetched it and it is whole. */
export function activeBuildId(): string | null {
  const pointer = readPointer()
  if (pointer?.appVersion !== clientVersion()) return null
  return existsSync(join(getBaseDataDir(), pointer.dir, 'index.html')) ? pointer.build : null
}

/** A build that did not come up here: it is not fetched again, unless a new version of the application might do better. */
function noteBroken(build: string): void {
  replaceFile(brokenFile(), JSON.stringify({ v: 1, build, appVersion: clientVersion() }))
}

export function isKnownBroken(build: string): boolean {
  const broken = asFields(readJsonOr<unknown>(brokenFile(), null))
  return broken.build === build && broken.appVersion === clientVersion()
}

const pointerFile = () => join(getBaseDataDir(), 'ui-current.json')
const brokenFile = () => join(getBaseDataDir(), 'ui-broken.json')

export function resetForTests(): void {
  serving = null
}
