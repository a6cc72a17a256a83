import { chmodSync, mkdirSync, statSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

const OTHERS = 0o077

/** Makes a folder that only its owner can open; an existing one is closed to others. */
export function privateDir(folder: string, platform = process.platform): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  closeToOthers(folder, 0o700, platform)
}

/** Writes a whole file that only its owner can read. */
export function writePrivate(file: string, text: string, platform = process.platform): void {
  privateDir(dirname(file), platform)
  writeFileSync(file, text, { mode: 0o600 })
  closeToOthers(file, 0o600, platform)
}

function closeToOthers(path: string, mode: number, platform: NodeJS.Platform): void {
  if (platform === 'win32') return
  if ((statSync(path).mode & OTHERS) !== 0) chmodSync(path, mode)
}
