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

let sink: PhaseSink = () => {}
const readyHooks = new Set<() => void>()

/** Called whenever a connection has become ready after the service had asked who we are. */
export function onVornideReady(hook: () => void): void {
  readyHooks.add(hook)
}

export function setPhaseSink(given: PhaseSink): void {
  sink = given
}

/** Tells what the connection does, and on `ready` whoever waited for the service. */
export function emitPhase(phase: VornidePhase): void {
  for (const tell of [() => sink(phase), ...(phase === 'ready' ? readyHooks : [])]) {
    try {
      tell()
    } catch {}
  }
}

export function resetForTests(): void {
  sink = () => {}
  readyHooks.clear()
}
