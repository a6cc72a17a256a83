/*
 * Starts a fresh log file in the base data folder and returns a function that writes each console
 * message to standard output and to that file. Failures of the file are swallowed, so standard
 * output still gets the lines.
 */
import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { PageRules } from '../desktop/desktop.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'

/** Copies the page's console into a file, for whoever develops the page. */
export function rendererLog(): NonNullable<PageRules['said']> {
  const file = join(getBaseDataDir(), 'renderer.log')
  try {
    writeFileSync(file, `=== renderer log started ${new Date().toISOString()} ===\n`)
  } catch {}
  process.stdout.write(`[DevLogs] Renderer console -> ${file}\n[DevLogs] Tail with: Get-Content -Wait "${file}"\n`)
  return (level, text, source, line) => {
    const at = source && ` (${source.slice(source.lastIndexOf('/') + 1)}:${line})`
    const said = `[${new Date().toISOString().slice(11, 23)}] [${level.slice(0, 3).toUpperCase()}] ${text}${at}\n`
    process.stdout.write(said)
    try {
      appendFileSync(file, said)
    } catch {}
  }
}
