import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * Everything that a run of the tests puts into the temporary folder lies in one folder of it, which goes with the run.
 * Its name is short, since sockets lie below it, whose paths may not be long.
 */
export default function oneTempFolder(): () => void {
  const folder = mkdtempSync(join(tmpdir(), 'v-'))
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) process.env[name] = folder
  return () => {
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    } catch {
      // An engine that rests for a moment longer holds a file of it.
    }
  }
}
