import { words } from '../../base/json-of.ts'
import type { BellMessage } from '../cloud/bell-connection.ts'
import { noteVerdictRing } from '../copy/transfer/push-verdict.ts'
import { forgetHistory } from '../engine/copy-memos.ts'
import { tellLiveChanged } from '../engine/tree-changes.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { refreshIncomingOnceFree } from '../history/incoming.ts'
import { localFiles } from '../never-share/local-walk.ts'
import { applyTagRing, type Refreshed } from '../tags/refresh-tags.ts'
import { tagIO } from '../tags/tag-link.ts'
import { isTaken, runtime } from '../turns/runtime.ts'
import { hasHead, noteRingBefore, syncOnRing } from './ring-sync.ts'

const MOVES_HISTORY = new Set<unknown>(['head', 'branch-deleted', 'open'])
/** While no bell was open, anything may have changed. */
const LIVE = new Set<unknown>(['open', 'tags', 'claims', 'run', 'threads', 'presence'])

/** Acts on the vault's news of a project in a process that shows it, whoever heard them. */
export function actOnRing(root: string, ring: BellMessage): void {
  noteVerdictRing(root, ring)
  if (LIVE.has(ring.kind)) tellLiveChanged(root)
  if (!MOVES_HISTORY.has(ring.kind)) return
  forgetHistory(root)
  void lookForSaves(root, ring).catch(() => {})
}

async function lookForSaves(root: string, { kind, head }: BellMessage): Promise<void> {
  const entry = runtime.get(root)
  if (!entry || (kind === 'head' && (await hasHead(root, words(head))))) return
  if (kind !== 'open' && !isTaken(entry)) entry.behindAt ??= Date.now()
  await refreshIncomingOnceFree(root)
}

/**
 * Brings a copy up to the vault's news, which only the process does that holds the project's socket. Of a ring of tags it
 * answers how they came in.
 */
export async function followRing(root: string, ring: BellMessage): Promise<Refreshed | undefined> {
  noteRingBefore(root, ring)
  if (ring.kind === 'head') syncOnRing(root, words(ring.save), words(ring.head))
  const repository = ring.kind === 'tags' && repoIdAt(root)
  if (!repository) return undefined
  return applyTagRing(tagIO(root, repository), ring, localFiles(root)).catch(tagsFailed)
}

export function tagsFailed({ message }: Error): Refreshed {
  return { ok: false, changed: false, version: 0, error: message }
}
