import { resolve } from 'node:path'
import { asFields } from '../../base/json-of.ts'
import { pathKey } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { accountInForce } from '../cloud/credential.ts'
import { askService, type FoundService, findService } from './ask-service.ts'
import { isServiceProcess } from './service-process.ts'

/** Asks the background service to send a project's waiting tags soon; whether it took that on. */
export async function handToService(root: string): Promise<boolean> {
  // The service sends them itself.
  if (isServiceProcess()) return heldSends.get(pathKey(root))?.() ?? false
  const service = (await findService(vaultHost().userDataDir())) ?? (await startWhereAllowed())
  const body = { path: resolve(root), account: accountInForce() }
  const answer = service && (await askService(service.file, 'POST', '/v1/send', body))
  return answer?.status === 200
}

let startWhereAllowed: () => Promise<FoundService | null> = async () => null

/** Gives what starts the service where this process may, and answers it once it runs. */
export function joinServiceStart(start: () => Promise<FoundService | null>): void {
  startWhereAllowed = start
}

/** In the service: how each project that it hears sends what waits, answering whether it will. */
const heldSends = new Map<string, () => boolean>()

export function holdSend(root: string, send: () => boolean): void {
  heldSends.set(pathKey(root), send)
}

/** Takes a project's sender back, unless another one took its place. */
export function releaseSend(root: string, send: () => boolean): void {
  if (heldSends.get(pathKey(root)) === send) heldSends.delete(pathKey(root))
}

type ServiceTags = { version: number; since: number; changes: unknown[] }

/** The changes of a project's tags that the background service heard since a version; null when it cannot say. */
export async function serviceTagsSince(root: string, version: number): Promise<ServiceTags | null> {
  const service = await findService(vaultHost().userDataDir())
  const query = new URLSearchParams({ path: resolve(root), seq: String(version) })
  const answer = service && (await askService(service.file, 'GET', `/v1/tags-since?${query}`))
  const { version: now, since, changes } = asFields(answer?.json)
  if (answer?.status !== 200 || !Array.isArray(changes)) return null
  return { version: Number(now) || 0, since: typeof since === 'number' ? since : version, changes }
}
