import { type ElevatedRun, runElevatedPowerShell } from './elevated.ts'
import { repairScript, resetScript } from './maintenance-scripts.ts'

/** Has the search service build its index of texts anew. */
export const repairSearchEngine = () => maintain('repair', repairScript())

/** Has it forget all that it knows, and begin again. */
export const resetSearchEngine = () => maintain('reset', resetScript())

async function maintain(what: string, script: string): Promise<ElevatedRun> {
  console.log(`[Repair] IPC vornide:${what} invoked`)
  const run = await runElevatedPowerShell(script)
  console.log(`[Repair] vornide:${what} result:`, run)
  return run
}
