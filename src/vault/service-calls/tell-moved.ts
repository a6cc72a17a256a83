import { vaultHost } from '../../install/vault-host.ts'
import { askService, readServiceFile, serviceAlive } from './service-file.ts'

const WAIT_MS = 500

/** Tells the background service, and by it every linked process, that a copy's history moved. */
export async function tellMoved(moved: { path: string; what: string }): Promise<void> {
  const service = readServiceFile(vaultHost().userDataDir())
  if (service && serviceAlive(service)) {
    await askService(service, 'POST', '/v1/moved', { ...moved, pid: process.pid }, WAIT_MS)
  }
}
