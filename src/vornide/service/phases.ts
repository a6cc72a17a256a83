import { eventList } from '../../base/event-list.ts'

/** How far the client has come to the search service, as the page is told. */
export type VornidePhase =
  | 'waiting'
  | 'probing'
  | 'installing_service'
  | 'starting_service'
  | 'waiting_for_pipe'
  | 'pipe_connected'
  | 'authorizing'
  | 'ready'
  | 'failed'
  | 'dismissed'
export type PhaseSink = (phase: VornidePhase) => void

const told = eventList<[phase: VornidePhase]>()
const ready = eventList<[]>()

/** Called whenever a connection has become ready after the service had asked who we are. */
export const onVornideReady = ready.on

/** The newest start alone hears what the connection does. */
export function setPhaseSink(sink: PhaseSink): void {
  told.clear()
  told.on(sink)
}

export function emitPhase(phase: VornidePhase): void {
  told.tell(phase)
  if (phase === 'ready') ready.tell()
}

export function resetForTests(): void {
  told.clear()
  ready.clear()
}
