import { mkdtempSync, realpathSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'

const made: string[] = []
// Asked for within a test, it would not be done.
afterAll(removeAll)

/** A new folder of its own, removed when the test file has ended. */
export function tempFolder(name = 'velloran'): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), `${name}-`)))
  made.push(folder)
  return folder
}

async function removeAll(): Promise<void> {
  // Only this one looks again for what a process wrote meanwhile. What is still written to goes with the whole run.
  for (const folder of made.splice(0)) await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
}
