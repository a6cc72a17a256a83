import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * Everything that a run of the tests puts into the temporary folder lies in one folder of it, which goes with the run.
 * Its name is short, since sockets lie below it, whose paths may not be long. It is the tests' home, too: whoever develops
 * Velloran may use it, and has a data folder of their own.
 */
export default function oneTempFolder(): () => void {
  const folder = mkdtempSync(join(tmpdir(), 'v-'))
  for (const name of ['TMPDIR', 'TEMP', 'TMP', 'HOME', 'XDG_DATA_HOME']) process.env[name] = folder
  // Each program would read them as it starts, which takes a fifth of that, and no test speaks to the world outside.
  delete process.env.NODE_EXTRA_CA_CERTS
  return () => {
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    } catch {
      // An engine that rests for a moment longer holds a file of it.
    }
  }
}
