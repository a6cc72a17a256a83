import { randomBytes } from 'node:crypto'
import { closeSync, readSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openToRead } from '../../base/files-and-folders.ts'

/** Outputs are a few short values; whatever else a step writes there is not held in memory. */
const MOST_BYTES = 1_048_576

type RunOutputs = Map<string, string>

/** An empty file into which steps write "key=value" lines. */
export function makeOutputFile(): string {
  const file = join(tmpdir(), `vello-run-out-${randomBytes(6).toString('hex')}.txt`)
  writeFileSync(file, '', { flag: 'wx', mode: 0o600 })
  return file
}

export function dropOutputFile(file: string): void {
  rmSync(file, { force: true, recursive: true })
}

export function readOutputs(file: string): RunOutputs {
  const outputs: RunOutputs = new Map()
  for (const line of beginningOf(file).split(/\r?\n/)) {
    const at = line.indexOf('=')
    if (at > 0) outputs.set(line.slice(0, at).trim(), line.slice(at + 1).trim())
  }
  return outputs
}

function beginningOf(file: string): string {
  let open: number | undefined
  try {
    // A step may have put a pipe there.
    open = openToRead(file)
    const bytes = Buffer.alloc(MOST_BYTES)
    return bytes.toString('utf8', 0, readSync(open, bytes, 0, MOST_BYTES, 0))
  } catch {
    return ''
  } finally {
    if (open !== undefined) closeSync(open)
  }
}

/** A save's message with the run's outputs in place of their names in braces; other braces stay as they are. */
export function filledMessage(message: string, outputs: RunOutputs, changed: number): string {
  return message.replace(/\{([A-Za-z_][A-Za-z0-9_]*)\}/g, (written, word: string) =>
    word === 'count' ? String(changed) : (outputs.get(word) ?? written),
  )
}
