import { asFields } from '../../base/json-of.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { accountInForce, sendsFor } from '../cloud/credential.ts'
import { type FoundService, findService } from './service-file.ts'

/** The running background service, unless it is signed in as somebody else, who may not hear and do the same. */
export async function ownService(): Promise<FoundService | null> {
  const service = await findService(vaultHost().userDataDir()).catch(() => null)
  const { account = accountInForce() } = asFields(service?.status)
  return sendsFor(String(account)) ? service : null
}
