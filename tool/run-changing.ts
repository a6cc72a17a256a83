import { startVault } from '../src/vault/start.ts'
import { showTransfers } from './answers/transfer-progress.ts'
import type { Commands } from './program.ts'
import { run } from './run.ts'

/** Runs the command that this process was started for, with all that changes of projects need. */
export function runChanging(commands: Commands): Promise<void> {
  return run(commands, () => {
    startVault()
    if (process.stderr.isTTY) showTransfers()
  })
}
