// What a page's bridge and the main process say to each other.
import { randomUUID } from 'node:crypto'
import type { Calls } from '../calls.ts'
import type { Caller, Page } from '../desktop.ts'
import { fromBrowser } from './addresses.ts'
import type { Frames } from './frames.ts'
import { asText, fromText } from './message-text.ts'
import type { Session } from './protocol.ts'

/** What the layer's own scripts in the page tell of. */
type Told = { key(rule: number): void; touched(): void; titled(title: string): void }
type FromPage = { id?: number; channel?: string; own?: 'path' | keyof Told; key?: string; values: unknown[] }

export class Messages {
  readonly #session: Session
  readonly #frames: Frames
  readonly #calls: Calls
  readonly #page: Page
  readonly #told: Told
  /** Only the bridge has it: the page's own scripts can ask at the same address. */
  readonly key = randomUUID()
  /** A bridge is about to stand still until it has the path of a file. */
  #pathWanted = false

  constructor(session: Session, frames: Frames, calls: Calls, page: Page, told: Told) {
    this.#session = session
    this.#frames = frames
    this.#calls = calls
    this.#page = page
    this.#told = told
    session.on(
      'Runtime.bindingCalled',
      ({ payload, executionContextId }) => void this.#take(payload, executionContextId),
    )
    session.on('Debugger.paused', ({ callFrames }) => void this.#paused(callFrames[0]!.callFrameId))
  }

  push(channel: string, values: unknown[]): void {
    const bridge = this.#frames.bridge()
    if (bridge !== undefined) this.#tell(bridge, { channel, values })
  }

  /** For a page that waits, and does nothing else meanwhile. */
  answerNow(question: string, frame: string, origin: string | undefined): string {
    const { channel = '', values, key } = fromText(question) as FromPage
    if (key !== this.key) return asText({ error: 'only the bridge may ask' })
    const address = origin === undefined ? undefined : fromBrowser(origin)
    return asText(this.#calls.hear(this.#caller({ address, main: this.#frames.isMain(frame) }), channel, values))
  }

  async #take(payload: string, world: number): Promise<void> {
    const { id, channel = '', own, values } = fromText(payload) as FromPage
    if (own === 'path') this.#pathWanted = true
    else if (own) this.#told[own](values[0] as never)
    else {
      const caller = this.#caller(this.#frames.callerIn(world))
      if (id === undefined) this.#calls.hear(caller, channel, values)
      else this.#tell(world, { id, ...(await this.#calls.answer(caller, channel, values)) })
    }
  }

  #caller({ address, main }: { address?: string | undefined; main: boolean }): Caller {
    return { ...(address === undefined ? {} : { address }), main, page: this.#page }
  }

  #tell(world: number, message: { id?: number; channel?: string; [more: string]: unknown }): void {
    let text: string
    try {
      text = asText(message)
    } catch (error) {
      if (message.id === undefined) throw error
      text = asText({ id: message.id, error: (error as Error).message })
    }
    this.#session.tell('Runtime.evaluate', { contextId: world, expression: `desktopFromMain(${JSON.stringify(text)})` })
  }

  /** The page stands at the `debugger` statement of its bridge. One of its own is none of ours, and ends at once. */
  async #paused(callFrameId: string): Promise<void> {
    const wanted = this.#pathWanted
    this.#pathWanted = false
    const here = (expression: string) => this.#session.send('Debugger.evaluateOnCallFrame', { callFrameId, expression })
    try {
      const file = wanted ? (await here('desktopHeld.file')).result.objectId : undefined
      if (!file) return
      const { path } = await this.#session.send('DOM.getFileInfo', { objectId: file })
      await here(`desktopHeld.path = ${JSON.stringify(path)}`)
    } catch {
      // No file, or the page went away: there is no path.
    } finally {
      this.#session.tell('Debugger.resume')
    }
  }
}
