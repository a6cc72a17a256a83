import { type BellMessage, type Doorbell, GONE_MS, openDoorbell } from '../cloud/bell-connection.ts'
import { foreignAddressRefusal } from '../cloud/origins.ts'
import { projectBell } from '../cloud/vault-bells.ts'
import { vaultBaseFor } from '../engine/vault-address.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { isPublished } from '../projects/projects-file.ts'
import { isServiceLinked } from '../service-calls/service-link.ts'
import { postsNotSent, sendWaitingPosts } from '../team/outbox.ts'
import { actOnRing, followRing } from './act-on-ring.ts'
import { followOnOpen } from './ring-sync.ts'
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
  actOnRing(root, { kind: 'open' })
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

async function heard(root: string, ring: BellMessage): Promise<void> {
  if (ring.kind === 'gone') {
    bells.delete(root)
    setTimeout(startDoorbell, GONE_MS, root).unref()
  }
  const tags = await followRing(root, ring)
  if (!tags || tags.changed) actOnRing(root, ring)
  if (tags?.error) console.warn(`[tags] ${root}: the ring was not applied: ${tags.error}`)
}
