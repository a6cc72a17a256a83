import { chmodSync, copyFileSync, existsSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { entriesOf } from '../../base/folder-entries.ts'
import { renameOver, replaceFile } from '../../base/replace-file.ts'
import { surroundings } from '../service/surroundings.ts'

/** Copies a program that is another one than the copy, or newer. A running one is replaced, never written into. */
export function copyNewer(from: string, to: string, mode?: number): boolean {
  const source = statSync(from)
  const copy = statSync(to, { throwIfNoEntry: false })
  const isCopied = !copy || copy.size !== source.size || copy.mtimeMs < source.mtimeMs
  if (isCopied) {
    const beside = `${to}.${process.pid}.tmp`
    try {
      copyFileSync(from, beside)
      if (copy && surroundings().platform === 'win32') replaceRunning(beside, to)
      else renameOver(beside, to)
    } finally {
      rmSync(beside, { force: true })
    }
  }
  if (mode !== undefined) chmodSync(to, mode)
  return isCopied
}

/** Windows neither replaces nor deletes a program that runs, but lets it have another name: it goes with a later copy. */
function replaceRunning(from: string, to: string): void {
  const old = `${to}.${Date.now()}.old`
  renameSync(to, old)
  try {
    renameOver(from, to)
  } catch (error) {
    renameSync(old, to)
    throw error
  }
  for (const { name } of entriesOf(dirname(to)))
    try {
      if (name.endsWith('.old')) rmSync(join(dirname(to), name))
    } catch {}
}

export function writeIfOther(file: string, text: string, mode?: number): void {
  if (existsSync(file) && readFileSync(file, 'utf8').trim() === text.trim()) return
  replaceFile(file, text, { mode })
}

/** The script that serves AI agents: in the folder of the programs or in the one above. */
export function mcpScriptNear(folder: string): string | undefined {
  return [folder, dirname(folder)].map(place => join(place, 'vornide-mcp.js')).find(existsSync)
}
