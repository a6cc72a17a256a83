// An extension of our own in the browser: it does with windows what the debugging protocol can't, and tells of them.
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readableText } from '../../base/readable-text.ts'
import type { Bounds, Change } from '../desktop.ts'
import type { Session } from './protocol.ts'

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'
/** A window as the browser numbers it, and the page in it. */
export type SeenWindow = { id: number; tab: number }
/** What the person did to a window. */
export type Told = { state?: WindowState; bounds?: Bounds; focused?: boolean }

const MANIFEST = {
  manifest_version: 3,
  name: 'Window keeper',
  version: '1',
  background: { service_worker: 'keeper.js' },
  permissions: ['tabs'],
}
/** The browser reports a worker before its own functions are there. */
const LISTEN = `(async () => {
  while (!globalThis.chrome?.windows) await new Promise(later => setTimeout(later, 1))
  chrome.windows.onFocusChanged.addListener(id => told(JSON.stringify({ id, focused: true })))
  chrome.windows.onBoundsChanged.addListener(({ id, state, left: x, top: y, width, height }) =>
    told(JSON.stringify({ id, state, bounds: { x, y, width, height } })))
})()`

export class Keeper {
  readonly #session: Promise<Session>

  /** `worker` is the extension's, once the browser has started it. */
  constructor(worker: Promise<Session>, told: (news: Told & { id: number }) => void) {
    this.#session = worker.then(async session => {
      session.on('Runtime.bindingCalled', ({ payload }) => told(JSON.parse(payload)))
      await session.send('Runtime.addBinding', { name: 'told' })
      await session.send('Runtime.evaluate', { expression: LISTEN, awaitPromise: true })
      return session
    })
    this.#session.catch(() => {})
  }

  /** Writes the extension for the browser to load; answers its folder. */
  static write(folder: string): string {
    const place = join(folder, 'keeper')
    mkdirSync(place, { recursive: true })
    writeFileSync(join(place, 'keeper.js'), '')
    const manifest = join(place, 'manifest.json')
    const text = JSON.stringify(MANIFEST)
    // A full disk has room for nothing but what is there.
    if (readableText(manifest) !== text) writeFileSync(manifest, text)
    return place
  }

  async open(url: string, bounds: Partial<Bounds>, state: WindowState): Promise<SeenWindow> {
    const usual = { url, type: 'popup' }
    const { x, y, width, height } = bounds
    const placed = state === 'normal' ? { ...usual, left: x, top: y, width, height } : { ...usual, state }
    // It refuses bounds that lie outside the display for the most part.
    return this.#run(`chrome.windows.create(${JSON.stringify(placed)})
      .catch(() => chrome.windows.create(${JSON.stringify(usual)}))
      .then(({ id, tabs }) => ({ id, tab: tabs[0].id }))`) as Promise<SeenWindow>
  }

  /** A window that it did not open. */
  known(id: number): Promise<SeenWindow> {
    return this.#run(
      `chrome.tabs.query({ windowId: ${id} }).then(([tab]) => ({ id: ${id}, tab: tab.id }))`,
    ) as Promise<SeenWindow>
  }

  change({ id }: SeenWindow, change: { state?: WindowState; focused?: true } | Bounds): void {
    const { x: left, y: top, ...more } = change as Partial<Bounds>
    this.#tell(`chrome.windows.update(${id}, ${JSON.stringify({ left, top, ...more })})`)
  }

  async isFocused({ id }: SeenWindow): Promise<boolean> {
    return this.#run(`chrome.windows.get(${id}).then(({ focused }) => focused)`).catch(() => false) as Promise<boolean>
  }

  async boundsOf({ id }: SeenWindow): Promise<Bounds | undefined> {
    const found = this.#run(
      `chrome.windows.get(${id}).then(({ left, top, width, height }) => ({ x: left, y: top, width, height }))`,
    )
    return found.catch(() => undefined) as Promise<Bounds | undefined>
  }

  zoom({ tab }: SeenWindow, factor: number): void {
    // The browser shows people each change, and also one that is none.
    this.#tell(
      `chrome.tabs.getZoom(${tab}).then(now => Math.abs(now - ${factor}) > 0.001 && chrome.tabs.setZoom(${tab}, ${factor}))`,
    )
  }

  #tell(expression: string): void {
    this.#run(expression).catch(() => {})
  }

  async #run(expression: string): Promise<unknown> {
    return (await this.#session).run(expression)
  }
}

/** What a window's owner is told when it goes from one state to another. */
export function changeOf(from: WindowState, to: WindowState): Change | undefined {
  if (from === to) return 'resized'
  if (to === 'minimized') return undefined
  if (to === 'fullscreen') return 'full'
  if (to === 'maximized') return 'maximised'
  return from === 'fullscreen' ? 'unfull' : 'restored'
}
