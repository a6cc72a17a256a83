import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { localTime } from '../src/base/local-time.ts'
import { vaultHost } from '../src/install/vault-host.ts'
import { kelm } from '../src/vault/engine/kelm.ts'
import { setEngineDefaults } from '../src/vault/engine/kelm-env.ts'
import { residentDiffJson } from '../src/vault/engine/resident-call.ts'
import { DOT, vaultDir } from '../src/vault/engine/vault-paths.ts'
import { readServiceFile } from '../src/vault/service-calls/service-file.ts'
import { type Commands, quarn } from './program.ts'

/**
 * Goes the ways of commands that read, while none has come: code takes several times as long when it first runs. It
 * touches no project: the engine is asked about an empty folder, and the service refuses a request without its token.
 */
export async function rehearse(commands: Commands): Promise<void> {
  quarn(commands)
  setEngineDefaults()
  // The first date loads the time zones.
  localTime(new Date().toUTCString())
  const folder = join(vaultDir(), '.cache', 'rehearsal')
  mkdirSync(join(folder, DOT), { recursive: true })
  const port = readServiceFile(vaultHost().userDataDir())?.port
  await Promise.all([
    kelm(folder, ['--json', 'status'], { offline: true }),
    residentDiffJson(folder),
    port && fetch(`http://127.0.0.1:${port}/`).then(answer => answer.text()),
  ])
}
