import { startVault } from '../src/vault/start.ts'
import { showTransfers } from './progress.ts'

import { type Commands, run } from './run.ts'

/** Runs the command that this process was started for, with all that changes of projects need. */
export function runChanging(commands: Commands): Promise<void> {
  return run(commands, () => {
    startVault()
    if (process.stderr.isTTY) showTransfers()
  })
}
