import { copyFileSync, existsSync, readFileSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { renameOver, replaceFile } from '../../base/replace-file.ts'

/** Copies a program that is another one than the copy, or newer. A running one is replaced, never written into. */
export function copyNewer(from: string, to: string, putThere = renameOver): boolean {
  const source = statSync(from)
  const copy = statSync(to, { throwIfNoEntry: false })
  if (copy && copy.size === source.size && copy.mtimeMs >= source.mtimeMs) return false
  const beside = `${to}.${process.pid}.tmp`
  try {
    copyFileSync(from, beside)
    putThere(beside, to)
  } finally {
    rmSync(beside, { force: true })
  }
  return true
}

export function writeIfOther(file: string, text: string, mode?: number): void {
  if (existsSync(file) && readFileSync(file, 'utf8').trim() === text.trim()) return
  replaceFile(file, text, { mode })
}

/** The script that serves AI agents: in the folder of the programs or in the one above. */
export function mcpScriptNear(folder: string): string | undefined {
  return [folder, dirname(folder)].map(place => join(place, 'vornide-mcp.js')).find(existsSync)
}
