import { startVault } from '../src/vault/index.ts'
import { CHANGING_COMMANDS } from './changing-commands.ts'
import { run } from './run.ts'
import { showTransfers } from './transfer-progress.ts'

await run(CHANGING_COMMANDS, () => {
  startVault()
  if (process.stderr.isTTY) showTransfers()
})
