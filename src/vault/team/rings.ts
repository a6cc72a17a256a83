import { every } from '../../base/every.ts'
import { asFields, recordsWith } from '../../base/json-of.ts'
import { pathKey } from '../../install/path-key.ts'
import { type BellMessage, boardBell, openDoorbell, projectBell, type VaultBell } from '../cloud/bell-connection.ts'
import { mintRefused } from '../cloud/vault-tokens.ts'
import type { HostedProject } from '../projects/hosted-project.ts'
import { ownService } from '../service-calls/ask-service.ts'
import { serviceEvents } from '../service-calls/service-events.ts'

/** What the vault rang; `open` when a line to it has just opened, and anything may have been missed. */
export type Ring = BellMessage
type OnRing = (ring: Ring) => void

/** A service that is replaced is back within this time, or the caller listens for itself. */
const AGAIN_MS = 1000
const LOOK_MS = 30_000

/** Hears what the vault rings for a project, until the answered function is called. */
export function onProjectRings({ root, id }: HostedProject, onRing: OnRing): Promise<() => void> {
  const key = pathKey(root)
  return listen(onRing, {
    relayed: ({ path, news }) => {
      if (typeof path !== 'string' || path === '' || pathKey(path) !== key) return undefined
      const { kind, msg } = asFields(news)
      return (msg as Ring | undefined) ?? { kind }
    },
    bell: projectBell(id),
  })
}

/** Hears what the board of a team rings of its threads. */
export function onBoardRings(team: string, onRing: OnRing, lookMs?: number): Promise<() => void> {
  const line: Line = {
    relayed: ({ news }) => {
      const { kind, msg } = asFields(news)
      // The service's lines to the vault were cut, and this board's may have missed something as well.
      if (kind === 'open') return { kind }
      return kind === 'threads' && asFields(msg).team === team ? (msg as Ring) : undefined
    },
    bell: boardBell(team),
    isShut: () => mintRefused(`board:${team}`),
  }
  return listen(onRing, line, lookMs)
}

type Line = {
  /** What one of the service's `ring` events means here, if anything. */
  relayed(event: Record<string, unknown>): Ring | undefined
  /** The vault's own socket, for when no service runs. */
  bell: VaultBell
  /** Whether it stays closed to this person, so that nothing can be missed there. */
  isShut?(): boolean
}

/**
 * Listens through the background service, and goes on by itself once no service runs. While the vault can't ring, as
 * when the cloud comes and goes, `open` comes every so often: whoever listens looks for themselves.
 */
async function listen(onRing: OnRing, line: Line, lookMs = LOOK_MS): Promise<() => void> {
  let isOver = false
  let hangUp = () => {}
  let isHeard: () => boolean | Promise<boolean> = () => true
  const begin = async () => {
    const service = await ownService()
    if (isOver) return
    if (!service) {
      const onOpen = () => onRing({ kind: 'open' })
      const bell = openDoorbell({ ...line.bell, wanted: () => !isOver, onOpen, onMessage: onRing })
      hangUp = () => bell.close()
      isHeard = () => bell.open || line.isShut?.() === true
      return
    }
    const hear = (event: Record<string, unknown>) => {
      const ring = event.kind === 'ring' ? line.relayed(event) : event.kind === 'hello' ? { kind: 'open' } : undefined
      if (ring && !isOver) onRing(ring)
    }
    isHeard = serviceHears
    hangUp = serviceEvents(service.file, hear, () => {
      if (isOver) return
      const again = setTimeout(() => void begin(), AGAIN_MS)
      hangUp = () => clearTimeout(again)
    })
  }
  await begin()
  const stopLooking = every(lookMs, async () => {
    if (!(await isHeard()) && !isOver) onRing({ kind: 'open' })
  })
  return () => {
    isOver = true
    stopLooking()
    hangUp()
  }
}

/** Whether all of the service's projects have a line to the vault. */
async function serviceHears(): Promise<boolean> {
  const { projects } = asFields((await ownService())?.status)
  return recordsWith<{ open?: boolean }>(projects).every(({ open }) => open !== false)
}
