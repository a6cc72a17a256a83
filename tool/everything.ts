import { startVault } from '../src/vault/index.ts'
import { showTransfers } from './answers/transfer-progress.ts'
import { CHANGING_COMMANDS } from './changing-commands.ts'
import { run } from './run.ts'

await run(CHANGING_COMMANDS, () => {
  startVault()
  if (process.stderr.isTTY) showTransfers()
})
