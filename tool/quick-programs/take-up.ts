// What a command that only reads has loaded where another was cut short: that is taken up before anything is read.
import { stopVault } from '../../src/vault/engine/stopping.ts'
import { startVault } from '../../src/vault/start.ts'
import { takeUpInTurn } from '../../src/vault/turns/holding-copy.ts'

export async function takeUp(root: string): Promise<void> {
  startVault()
  try {
    await takeUpInTurn(root)
  } finally {
    stopVault()
  }
}
