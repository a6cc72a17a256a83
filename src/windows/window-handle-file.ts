import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Window } from '../desktop/desktop.ts'

/** The version of the way in which other programs summon the window: by posting it this message. */
const PROTOCOL = 'summon1'
export const SUMMON_MESSAGE = 0xba11
const FILE = 'main-window.hwnd'

/** Tells other programs, on Windows, where to find the main window. */
export function writeHandleFile(folder: string, window: Window): void {
  try {
    const handle = window.handle()
    if (!handle) return
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, FILE), `${handleNumber(handle)}:${process.pid}:${PROTOCOL}`)
  } catch {}
}

export function dropHandleFile(folder: string): void {
  try {
    rmSync(join(folder, FILE), { force: true })
  } catch {}
}

function handleNumber(handle: Uint8Array): bigint {
  const bytes = Buffer.from(handle)
  return bytes.length >= 8 ? bytes.readBigUInt64LE() : BigInt(bytes.readUInt32LE())
}
