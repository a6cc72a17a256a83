import { createHash } from 'node:crypto'
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonOr } from '../base/json-file.ts'
import { asFields } from '../base/json-of.ts'
import { replaceFile } from '../base/replace-file.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { clientVersion } from '../vault/cloud/client-identity.ts'

/** Which downloaded interface the next start serves. */
export type UiPointer = {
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

export function readPointer(): UiPointer | null {
  const { v, dir, build, appVersion, booting } = asFields(readJsonOr<unknown>(pointerFile(), null))
  if (v !== 1 || typeof dir !== 'string' || !/^ui-[0-9a-f]{20}$/.test(dir)) return null
  if (typeof build !== 'string' || typeof appVersion !== 'string') return null
  return { v, dir, build, appVersion, booting: Number.isInteger(booting) ? (booting as number) : 0 }
}

export function writePointer(pointer: UiPointer): void {
  replaceFile(pointerFile(), JSON.stringify(pointer))
}

export function dropPointer(): void {
  rmSync(pointerFile(), { force: true })
}

/** The build that the next start will serve, if this version fetched it and it is whole. */
export function activeBuildId(): string | null {
  const pointer = readPointer()
  if (pointer?.appVersion !== clientVersion()) return null
  return existsSync(join(getBaseDataDir(), pointer.dir, 'index.html')) ? pointer.build : null
}

/** A build that did not come up here: it is not fetched again, unless a new version of the application might do better. */
export function noteBroken(build: string): void {
  replaceFile(brokenFile(), JSON.stringify({ v: 1, build, appVersion: clientVersion() }))
}

export function isKnownBroken(build: string): boolean {
  const broken = asFields(readJsonOr<unknown>(brokenFile(), null))
  return broken.build === build && broken.appVersion === clientVersion()
}

const pointerFile = () => join(getBaseDataDir(), 'ui-current.json')
const brokenFile = () => join(getBaseDataDir(), 'ui-broken.json')
