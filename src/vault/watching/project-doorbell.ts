import { words } from '../../base/json-of.ts'
import { type BellMessage, type Doorbell, openDoorbell } from '../cloud/doorbell.ts'
import { foreignAddressRefusal, vaultHttpsBase } from '../cloud/origins.ts'
import { forgetVaultJwt, vaultJwt } from '../cloud/vault-tokens.ts'
import { noteVerdictRing } from '../copy/transfer/push-verdict.ts'
import { tellLiveChanged } from '../engine/buses.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { vaultBaseFor } from '../engine/vault-paths.ts'
import { refreshIncoming } from '../history/incoming.ts'
import { localFiles } from '../never-share/local-walk.ts'
import { isPublished } from '../projects/projects-file.ts'
import { isServiceLinked } from '../service-calls/service-link.ts'
import { applyTagRing } from '../tags/refresh-tags.ts'
import { tagIO } from '../tags/tag-link.ts'
import { postsNotSent, sendWaitingPosts } from '../team/waiting-posts.ts'
import { isTaken, type ProjectRuntime, runtime } from '../turns/runtime.ts'
import { followOnOpen, noteRingBefore, syncOnRing } from './ring-sync.ts'
import { watches } from './watched.ts'

/** A project's bell. It is here before its socket is, which asks at once whether it is still wanted. */
type Bell = { repository: string; socket?: Doorbell }

const bells = new Map<string, Bell>()

/** Opens the socket on which the vault tells a project's news, when the project is to have one. */
export function startDoorbell(path: string): void {
  const repository = repoIdAt(path)
  // Published anew, also by another process, the project has another cloud copy, with news of its own.
  if (bells.has(path) && bells.get(path)?.repository !== repository) stopDoorbell(path)
  if (bells.has(path) || !watches.has(path) || isServiceLinked() || !isPublished(path)) return
  if (!repository || foreignAddressRefusal(vaultBaseFor(path), 'vault')) return
  const bell: Bell = { repository }
  bells.set(path, bell)
  bell.socket = openDoorbell({
    url: `${vaultHttpsBase().replace(/^http/, 'ws')}/v1/repositories/${repository}/doorbell`,
    token: () => vaultJwt(repository),
    forgetToken: () => forgetVaultJwt(repository),
    wanted: () => watches.has(path) && bells.get(path) === bell,
    onOpen: () => opened(path),
    onMessage: ring => heard(path, ring),
  })
}

export function stopDoorbell(path: string): void {
  const bell = bells.get(path)
  bells.delete(path)
  bell?.socket?.close()
}

/** How many projects this process hears on sockets of its own. */
export function openDoorbells(): number {
  return bells.size
}

export function stopAllDoorbells(): void {
  for (const path of [...bells.keys()]) stopDoorbell(path)
}

function opened(path: string): void {
  if (freeRuntime(path)) void refreshIncoming(path).catch(() => {})
  void followOnOpen(path).catch(() => {})
  void sendPosts(path)
}

/** The vault can be reached again: what was written for the team's board meanwhile goes up. */
async function sendPosts(path: string): Promise<void> {
  try {
    const sent = await sendWaitingPosts(path)
    for (const line of sent ? postsNotSent(sent) : []) console.warn(`[board] ${path}: ${line}`)
  } catch (error) {
    console.warn(`[board] ${path}: posts wait on this computer: ${(error as Error).message}`)
  }
}

function heard(path: string, ring: BellMessage): void {
  const entry = freeRuntime(path)
  if (entry && (ring.kind === 'head' || ring.kind === 'branch-deleted')) {
    entry.behindAt ??= Date.now()
    void refreshIncoming(path).catch(() => {})
  }
  noteRingBefore(path, ring)
  noteVerdictRing(path, ring)
  if (ring.kind === 'head') syncOnRing(path, words(ring.save), words(ring.head))
  else if (ring.kind === 'tags') void tagsRang(path, ring)
  else if (ring.kind === 'claims' || ring.kind === 'run') tellLiveChanged(path)
  else if (ring.kind === 'gone') bells.delete(path)
}

async function tagsRang(path: string, ring: BellMessage): Promise<void> {
  const repository = repoIdAt(path)
  if (!repository) return
  try {
    const { changed } = await applyTagRing(tagIO(path, repository), ring, localFiles(path))
    if (changed) tellLiveChanged(path)
  } catch (error) {
    console.warn(`[tags] ${path}: the ring was not applied: ${(error as Error).message}`)
  }
}

/** The project's runtime record while nothing else works on the project. */
function freeRuntime(path: string): ProjectRuntime | undefined {
  const entry = runtime.get(path)
  return entry && !isTaken(entry) ? entry : undefined
}

export function resetForTests(): void {
  stopAllDoorbells()
}
