import { vaultHost } from '../../install/vault-host.ts'
import { askService, findService } from './service-file.ts'

/** Has a running service look at the projects and its switches now. Without one there is nothing to do. */
export async function serviceRescan(): Promise<void> {
  const service = await findService(vaultHost().userDataDir()).catch(() => null)
  if (service) await askService(service.file, 'POST', '/v1/rescan')
}
