// Who is calling: the frames of a page and the worlds of scripts in them, as the browser reports them and never as a page says.
import { fromBrowser } from './addresses.ts'
import type { Session } from './protocol.ts'

/** The world beside each page where its bridge runs. */
export const BRIDGE_WORLD = 'desktop'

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
