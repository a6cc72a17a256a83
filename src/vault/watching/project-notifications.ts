import { words } from '../../base/json-of.ts'
import { type BellMessage, type Doorbell, GONE_MS, openDoorbell } from '../cloud/notification-socket.ts'
import { foreignAddressRefusal } from '../cloud/origins.ts'
import { projectBell } from '../cloud/vault-bells.ts'
import { noteVerdictRing } from '../copy/transfer/push-verdict.ts'
import { tellLiveChanged } from '../engine/buses.ts'
import { repoIdAt } from '../engine/repo-id-at.ts'
import { vaultBaseFor } from '../engine/vault-paths.ts'
import { refreshIncomingOnceFree } from '../history/incoming.ts'
import { localFiles } from '../never-share/local-walk.ts'
import { isPublished } from '../projects/projects-file.ts'
import { isServiceLinked } from '../service-calls/service-link.ts'
import { applyTagRing } from '../tags/refresh-tags.ts'
import { tagIO } from '../tags/tag-link.ts'
import { postsNotSent, sendWaitingPosts } from '../team/waiting-posts.ts'
import { isTaken, runtime } from '../turns/runtime.ts'
import { followOnOpen, noteRingBefore, syncOnRing } from './ring-sync.ts'
import { watches } from './watched.ts'

/** A project's bell. It is here before its socket is, which asks at once whether it is still wanted. */
type Bell = { repository: string; socket?: Doorbell }

const bells = new Map<string, Bell>()

/** Opens the socket on which the vault tells a project's news, when the project is to have one. */
export function startDoorbell(root: string): void {
  const repository = repoIdAt(root)
  // Published anew, also by another process, the project has another cloud copy, with news of its own.
  if (bells.has(root) && bells.get(root)?.repository !== repository) stopDoorbell(root)
  if (bells.has(root) || !watches.has(root) || isServiceLinked() || !isPublished(root)) return
  if (!repository || foreignAddressRefusal(vaultBaseFor(root), 'vault')) return
  const bell: Bell = { repository }
  bells.set(root, bell)
  bell.socket = openDoorbell({
    ...projectBell(repository),
    wanted: () => watches.has(root) && bells.get(root) === bell,
    onOpen: () => opened(root),
    onMessage: ring => heard(root, ring),
  })
}

export function stopDoorbell(root: string): void {
  const bell = bells.get(root)
  bells.delete(root)
  bell?.socket?.close()
}

/** How many projects this process hears on sockets of its own. */
export function openDoorbells(): number {
  return bells.size
}

export function stopAllDoorbells(): void {
  for (const root of [...bells.keys()]) stopDoorbell(root)
}

function opened(root: string): void {
  if (runtime.has(root)) void refreshIncomingOnceFree(root).catch(() => {})
  void followOnOpen(root).catch(() => {})
  void sendPosts(root)
}

/** The vault can be reached again: what was written for the team's board meanwhile goes up. */
async function sendPosts(root: string): Promise<void> {
  try {
    const sent = await sendWaitingPosts(root)
    for (const line of sent ? postsNotSent(sent) : []) console.warn(`[board] ${root}: ${line}`)
  } catch (error) {
    console.warn(`[board] ${root}: posts wait on this computer: ${(error as Error).message}`)
  }
}

function heard(root: string, ring: BellMessage): void {
  const entry = runtime.get(root)
  if (entry && (ring.kind === 'head' || ring.kind === 'branch-deleted')) {
    if (!isTaken(entry)) entry.behindAt ??= Date.now()
    void refreshIncomingOnceFree(root).catch(() => {})
  }
  noteRingBefore(root, ring)
  noteVerdictRing(root, ring)
  if (ring.kind === 'head') syncOnRing(root, words(ring.save), words(ring.head))
  else if (ring.kind === 'tags') void tagsRang(root, ring)
  else if (ring.kind === 'claims' || ring.kind === 'run') tellLiveChanged(root)
  else if (ring.kind === 'gone') {
    bells.delete(root)
    setTimeout(startDoorbell, GONE_MS, root).unref()
  }
}

async function tagsRang(root: string, ring: BellMessage): Promise<void> {
  const repository = repoIdAt(root)
  if (!repository) return
  try {
    const { changed } = await applyTagRing(tagIO(root, repository), ring, localFiles(root))
    if (changed) tellLiveChanged(root)
  } catch (error) {
    console.warn(`[tags] ${root}: the ring was not applied: ${(error as Error).message}`)
  }
}
