import { setTimeout as wait } from 'node:timers/promises'
import { paced } from '../base/pace.ts'
import { isVornideReady, vornideSend } from '../vornide/service/request-pipe.ts'

const PATIENCE_MS = 90_000
const LOOK_MS = 500
const KEY_BYTES = 32

const STARTING =
  '[vault] Velloran service is still starting: the vault stays locked until it connects, then unlocks automatically'

/** Held for this run alone: the search service keeps it. */
let key: Buffer | undefined

export function getOrCreateMasterKey(): Buffer {
  if (!key) throw new Error("[vault] locked: the Velloran service hasn't provided the key yet")
  return key
}

/** Has the search service give the library's key, which it makes the first time. Throws in words when it does not. */
export async function initVaultKey(): Promise<void> {
  if (isKeyHeld()) return
  const deadline = Date.now() + paced(PATIENCE_MS)
  while (!isVornideReady()) {
    if (Date.now() >= deadline) throw new Error(STARTING)
    await wait(paced(LOOK_MS))
  }
  const answer = await askUntilReady(() => getVaultKeyFromService(true), deadline)
  if (!answer?.ok) throw new Error(refusalOf(answer))
  const key = Buffer.from(answer.key, 'hex')
  if (key.length !== KEY_BYTES) throw new Error('[vault] service returned a malformed key')
  holdKey(key)
}

async function askUntilReady(
  ask: () => Promise<VaultKeyAnswer | undefined>,
  deadline: number,
): Promise<VaultKeyAnswer | undefined> {
  for (;;) {
    const answer = await ask()
    const isRetryable = !answer || (!answer.ok && answer.notReady)
    if (!isRetryable || Date.now() >= deadline) return answer
    await wait(paced(LOOK_MS))
  }
}

function refusalOf(answer: Exclude<VaultKeyAnswer, { ok: true }> | undefined): string {
  if (answer?.corrupt) return '[vault] sealed vault key is unreadable (TPM cleared or OS reinstalled)'
  if (answer?.notReady)
    return "[vault] the service's key was not ready within 90 s: the vault stays locked until the next attempt"
  return '[vault] could not obtain the vault key from the service'
}

export function holdKey(bytes: Buffer): void {
  key = bytes
}

function isKeyHeld(): boolean {
  return key !== undefined
}

export function forgetCachedKey(): void {
  key?.fill(0)
  key = undefined
}

/** The key of the capture library as 64 hex digits, or why the search service, which keeps it, has none to give. */
type VaultKeyAnswer = { ok: true; key: string } | { ok: false; corrupt?: true; notReady?: true }

export async function getVaultKeyFromService(createIfMissing: boolean): Promise<VaultKeyAnswer | undefined> {
  const answer = await vornideSend({ cmd: 'vault_key_get', createIfMissing }, 8000).catch(() => undefined)
  if (typeof answer?.ok === 'boolean') return answer as VaultKeyAnswer
  return answer?.error === 'not_ready' ? { ok: false, notReady: true } : undefined
}
