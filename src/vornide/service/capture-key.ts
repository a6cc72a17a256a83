import { vornideSend } from './request-pipe.ts'

/** The key of the capture library as 64 hex digits, or why the search service, which keeps it, has none to give. */
export type VaultKeyAnswer = { ok: true; key: string } | { ok: false; corrupt?: true; notReady?: true }

export async function getVaultKeyFromService(createIfMissing: boolean): Promise<VaultKeyAnswer | undefined> {
  const answer = await vornideSend({ cmd: 'vault_key_get', createIfMissing }, 8000).catch(() => undefined)
  if (typeof answer?.ok === 'boolean') return answer as VaultKeyAnswer
  return answer?.error === 'not_ready' ? { ok: false, notReady: true } : undefined
}
