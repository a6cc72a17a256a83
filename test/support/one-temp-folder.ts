import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { HARNESSES } from '../../src/vault/plovertack/install-hooks.ts'
import { forgetCaller } from '../../src/vault/service/call-environment.ts'
import { agents } from '../../src/wexlar-mcp/agent-config.ts'
import { ledgerPath } from '../../src/wexlar-mcp/ledger.ts'

/**
 * Everything that a run of the tests puts into the temporary folder lies in one folder of it, which goes with the run.
 * Its name is short, since sockets lie below it, whose paths may not be long. It is the tests' home, too: whoever develops
 * Velloran may use it, and has a data folder of their own. They may also have AI agents, one of which may run the tests.
 */
export default function oneTempFolder(): () => void {
  const folder = mkdtempSync(join(tmpdir(), 'v-'))
  forgetCaller()
  const leading = [...leadingToAgents(), 'XDG_BIN_HOME', 'XDG_CACHE_HOME']
  for (const name of leading) delete process.env[name]
  for (const name of ['TMPDIR', 'TEMP', 'TMP', 'HOME', 'USERPROFILE', 'XDG_DATA_HOME']) process.env[name] = folder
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

/** The variables by which AI agents' settings are found elsewhere than in the home folder. */
function leadingToAgents(): Set<string> {
  const asked = new Set<string>()
  const env = new Proxy({}, { get: (_, name) => void asked.add(String(name)) })
  for (const platform of ['linux', 'win32']) {
    const context = { home: '/', platform, env }
    for (const harness of HARNESSES) harness.file(context, '')
    agents(context)
    ledgerPath(context)
  }
  return asked
}
