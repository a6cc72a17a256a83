import { setTimeout as wait } from 'node:timers/promises'
import { startEnvironment } from '../../src/install/start-environment.ts'
import { lastPushOf, pushQueued } from '../../src/vault/index.ts'
import { signInIdentity } from '../sign-in/sign-in-identity.ts'

/** So long a person waits to hear how the push went; the service goes on without them. */
const HEAR_MS = 10_000
const LOOK_MS = 100

type PushedForUs =
  | { ok: true; queued: true; outcome?: string; pushed?: number }
  | { ok: false; queued: true; outcome?: string; error: string }

/**
 * Has the background service push a project, and tells how that went when it is known soon. Undefined when the push is
 * to be made here.
 */
export async function pushThroughService(root: string): Promise<PushedForUs | undefined> {
  const { identity, source } = signInIdentity(startEnvironment())
  // The service would keep the saves for a sign-in that never comes back.
  if (source === 'none') return undefined
  if (!(await pushQueued(root, { identity, source })).queued) return undefined
  for (const end = Date.now() + HEAR_MS; Date.now() < end; await wait(LOOK_MS)) {
    const { lastPush, unsentSince } = lastPushOf(root)
    const { outcome = 'nothing', pushed, state } = lastPush ?? {}
    // How it went is noted a moment after nothing is unsent any more.
    if (unsentSince === null && state !== 'queued')
      return { ok: true, queued: true, outcome, ...(pushed !== undefined && { pushed }) }
    // What keeps a push here, such as unsaved changes, waits for the person; only a silent cloud comes back by itself.
    if (state === 'refused' || (state === 'failed' && outcome === 'failed')) {
      return { ok: false, queued: true, outcome, error: lastPush?.error ?? 'the vault refused the push' }
    }
    // It is tried again for as long as it takes.
    if (state !== undefined && state !== 'queued') break
  }
  return { ok: true, queued: true }
}
