// What a page's bridge and the main process say to each other.
import { randomUUID } from 'node:crypto'
import type { Calls } from '../calls.ts'
import type { Caller, Page } from '../desktop.ts'
import { fromBrowser } from './addresses.ts'
import { asText, fromText } from './message-text.ts'
import type { Session } from './protocol.ts'

// Who is calling: the frames of a page and the worlds of scripts in them, as the browser reports them and never as a page says.
/** The world beside each page where its bridge runs. */
export const BRIDGE_WORLD = 'desktop'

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

type World = { frame: string; address: string; bridge: boolean }

export class Frames {
  readonly #main: string
  readonly #addresses = new Map<string, string>()
  /** With the address of the document that each belongs to: the frame may be elsewhere by now. */
  readonly #worlds = new Map<number, World>()

  constructor(session: Session, main: string) {
    this.#main = main
    session.on('Page.frameAttached', ({ frameId }) => this.#addresses.set(frameId, 'about:blank'))
    session.on('Page.frameDetached', ({ frameId }) => this.#addresses.delete(frameId))
    session.on('Page.frameNavigated', ({ frame }) => this.#addresses.set(frame.id, frame.url))
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      this.#addresses.set(frameId, url)
      for (const world of this.#worlds.values()) if (world.frame === frameId) world.address = url
    })
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const frame: string = context.auxData.frameId
      this.#worlds.set(context.id, {
        frame,
        address: this.#addresses.get(frame) ?? '',
        bridge: context.name === BRIDGE_WORLD,
      })
    })
    session.on('Runtime.executionContextDestroyed', event => this.#worlds.delete(event.executionContextId))
    session.on('Runtime.executionContextsCleared', () => this.#worlds.clear())
  }

  isMain(frame: string | undefined): boolean {
    return frame === this.#main
  }

  callerIn(world: number): { address?: string; main: boolean } {
    const from = this.#worlds.get(world)
    return from ? { address: fromBrowser(from.address), main: this.isMain(from.frame) } : { main: false }
  }

  /** The bridge of the page itself, not of a frame in it. */
  bridge(): number | undefined {
    for (const [id, { frame, bridge }] of this.#worlds) if (bridge && this.isMain(frame)) return id
    return undefined
  }
}
