import { startVault } from '../src/vault/start.ts'
import { showTransfers } from './progress.ts'
import { setAroundWork } from './project-named.ts'
import { type Commands, run } from './run.ts'
import { tellingOfClashes } from './telling-of-clashes.ts'

/** Runs the command that this process was started for, with all that changes of projects need. */
export function runChanging(commands: Commands): Promise<void> {
  return run(commands, () => {
    startVault()
    setAroundWork(tellingOfClashes)
    if (process.stderr.isTTY) showTransfers()
  })
}
