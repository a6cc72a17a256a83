import { setMaxListeners } from 'node:events'
import { stopResidents } from './residents/resident-call.ts'

/** What ends with the vault, in this order; the resident engines end last. */
const ENDINGS = ['folder watches', 'quiet times', 'follow timers', 'doorbells', 'looks for the vault'] as const

type EndingName = (typeof ENDINGS)[number]

const joined = new Map<EndingName, () => void>()

const ending = newEnding()

/** The service asks for the news of all its projects at once, and each request listens. */
function newEnding(): AbortController {
  const controller = new AbortController()
  setMaxListeners(0, controller.signal)
  return controller
}

/** Aborts when the vault ends: what is asked behind an answer goes with it. */
export function stopSignal(): AbortSignal {
  return ending.signal
}

/** Tells how to end one kind of background work. Called once for each kind when the program starts. */
export function joinStopVault(name: EndingName, end: () => void): void {
  joined.set(name, end)
}

/** Ends every watch, timer, socket and resident engine of this process. No one-shot run starts afterwards. */
export function stopVault(): void {
  ending.abort(new Error('the process is ending'))
  for (const name of ENDINGS) {
    try {
      joined.get(name)?.()
    } catch (error) {
      console.error(`[vault] ${name} did not end: ${error instanceof Error ? error.message : error}`)
    }
  }
  stopResidents()
}
