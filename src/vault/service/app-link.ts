import { asFields, words } from '../../base/json-of.ts'
import { vaultHost } from '../../install/vault-host.ts'
import type { BellMessage } from '../cloud/bell-connection.ts'
import { forgetAllMemos } from '../engine/copy-memos.ts'
import { tellLiveChanged, tellTreeChanged } from '../engine/tree-changes.ts'
import { type FoundService, findService } from '../service-calls/ask-service.ts'
import { serviceEvents } from '../service-calls/service-events.ts'
import { joinServiceLink } from '../service-calls/service-process.ts'
import { agentsChanged, uiAsked } from '../service-calls/show-in-app.ts'
import { actOnRing, openDoorbells, startDoorbell, stopDoorbell } from '../watching/project-bells.ts'
import { watchedAt, watches } from '../watching/watch-tree.ts'
import { holdAppTeamBells, releaseAppTeamBells } from './board-bells.ts'
import { onCopyMoved } from './changed-elsewhere.ts'
import { engineStamp, serviceAge } from './service-age.ts'
import { serviceStart } from './service-start.ts'

const REDIAL_MS = 2000
const REDIAL_MOST_MS = 60_000

type ServiceLinkState = {
  linked: boolean
  /** Since when; null while down. */
  since: number | null
  /** How many of the service's events this process acted on. */
  events: number
  /** Why the link last went down. */
  error?: string
}

type ServiceLink = ServiceLinkState & {
  script: string | null
  failures: number
  closed: boolean
  /** Somebody stopped the service, and starts it again when they want it. */
  isStopped?: boolean
  hangUp?: () => void
  redial?: NodeJS.Timeout
}

let link: ServiceLink | undefined

/**
 * Has this process hear its projects' news from the background service in place of sockets of its own, for as long as a
 * service runs. With the tool's script it starts one when none does.
 */
export function linkToService(script: string | null): ServiceLinkState {
  if (!link) {
    link = { script, linked: false, since: null, events: 0, failures: 0, closed: false }
    joinServiceLink(() => link?.linked ?? false)
    void dial(link)
  }
  return stateOf(link)
}

export function serviceLinkState(): ServiceLinkState & { ownDoorbells: number } {
  const state = link ? stateOf(link) : { linked: false, since: null, events: 0 }
  return { ...state, ownDoorbells: openDoorbells() }
}

/** Ends the link for good, with the program. */
export function closeServiceLink(): void {
  if (!link) return
  link.closed = true
  clearTimeout(link.redial)
  link.hangUp?.()
  releaseAppTeamBells()
}

function stateOf({ linked, since, events, error }: ServiceLink): ServiceLinkState {
  return { linked, since, events, ...(error !== undefined && { error }) }
}

async function dial(link: ServiceLink): Promise<void> {
  if (link.closed) return
  const service = await serviceOrStart(link).catch(() => null)
  if (link.closed) return
  if (service)
    link.hangUp = serviceEvents(
      service.file,
      event => heard(link, event),
      why => wentDown(link, why),
    )
  else wentDown(link, 'the service is not running and could not be started')
}

/** An older service makes room at the first call alone: two that differ for good would be exchanged for ever. */
async function serviceOrStart({ script, error, isStopped }: ServiceLink): Promise<FoundService | null> {
  const folder = vaultHost().userDataDir()
  const found = await findService(folder)
  const isOld = error === undefined && found && serviceAge(found.file, engineStamp()) === 'older'
  if (script === null || isStopped || (found && !isOld)) return found
  return (await serviceStart(script)).ok ? findService(folder) : found
}

/** Without the service this process listens for itself, and calls again. */
function wentDown(link: ServiceLink, why: string): void {
  link.linked = false
  link.since = null
  link.error = why
  if (link.closed) return
  forgetAllMemos()
  for (const path of watches.keys()) startDoorbell(path)
  void holdAppTeamBells(() => link.linked || link.closed)
  const delay = Math.min(REDIAL_MS * 2 ** Math.min(link.failures, 5), REDIAL_MOST_MS)
  link.failures++
  link.redial = setTimeout(() => void dial(link), delay).unref()
}

function heard(link: ServiceLink, event: Record<string, unknown>): void {
  if (link.closed) return
  const path = words(event.path)
  if (event.kind === 'hello') cameUp(link)
  else if (event.kind === 'stopping') link.isStopped = true
  else if (event.kind === 'ring') {
    const { kind, msg } = asFields(event.news)
    // What waited may have been written in any project, whichever one's turn it was to send it.
    if (kind === 'outbox' || (kind === 'threads' && path === undefined)) tellLiveChanged('')
    // What the service tells of its own accord, such as that it hears the vault again, comes without a ring.
    else if (path !== undefined) passedOn(path, { ...asFields(msg), kind })
    else return
    link.events++
  } else if (event.kind === 'session') {
    link.events++
    agentsChanged.tell()
  } else if (event.kind === 'ui' && typeof event.id === 'string' && typeof event.ask === 'object' && event.ask) {
    uiAsked.tell(event.id, asFields(event.ask))
  } else if (event.kind === 'moved' && path !== undefined && event.pid !== process.pid) {
    link.events++
    void onCopyMoved(path, words(event.what)).catch(() => {})
  }
}

/** The service has synced the project already, and taken in its tags. */
function passedOn(path: string, ring: BellMessage): void {
  const project = watchedAt(path)
  if (project !== undefined && ring.kind !== undefined) actOnRing(project, ring)
}

function cameUp(link: ServiceLink): void {
  link.failures = 0
  link.linked = true
  link.since = Date.now()
  delete link.error
  delete link.isStopped
  forgetAllMemos()
  releaseAppTeamBells()
  for (const path of watches.keys()) {
    stopDoorbell(path)
    // Anything may have been missed meanwhile.
    actOnRing(path, { kind: 'open' })
    tellTreeChanged(path)
  }
}
