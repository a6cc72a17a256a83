import { createHash, randomUUID } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type ElevatedRun, runElevatedPowerShell } from './elevated.ts'
import { buildApplyScopeScript } from './repair-and-reset.ts'

const MOST_CHARACTERS = 256 * 1024

/** Has the search service read other folders. The application starts again after it, which is `relaunch`. */
export async function applyScope(scope: unknown, relaunch: () => void): Promise<ElevatedRun> {
  console.log(`[Scope] apply-scope invoked (${typeof scope === 'string' ? scope.length : 0}B)`)
  if (typeof scope !== 'string' || scope.length > MOST_CHARACTERS) return { ok: false, error: 'Invalid scope payload' }
  const file = join(tmpdir(), `velloran-scope-${randomUUID()}.json`)
  try {
    await writeFile(file, scope, { mode: 0o600, flag: 'wx' })
    const sha256 = createHash('sha256').update(scope).digest('hex')
    const run = await runElevatedPowerShell(buildApplyScopeScript(file, sha256))
    console.log('[Scope] apply-scope result:', run)
    if (run.ok) setTimeout(relaunch, 500)
    return run
  } finally {
    await rm(file, { force: true })
  }
}
