// The page of an imitated window: two worlds of scripts, between which everything is copied, and no drawing.
import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { isDate, isPromise } from 'node:util/types'
import { type Context, createContext, runInContext } from 'node:vm'

type Call = (...given: unknown[]) => unknown
/**
 * The main side's own objects and not copies, so a handler registered after the page was made is
 * found too.
 */
type Main = {
  ipcMain: EventEmitter & { handlers: Map<string, Call> }
  schemes: Map<string, (request: { url: string }) => Response | Promise<Response>>
}

/** All that a sandboxed script before the page may load. */
const IN_SANDBOX = ['electron', 'events', 'timers', 'url']
let pages = 0

/**
 * Joins the two ends of a window: `page` is what the main side holds, `hears` is what the preload
 * script listens on. Each successful load makes both worlds anew through `open`, while `page` and
 * its listeners stay.
 */
export function newPage(preload: string, { ipcMain, schemes }: Main) {
  const id = ++pages
  let url = ''
  let isGone = false
  // Loads are numbered as they start, and `finished` holds the last one that got its answer; the
  // page is loading while the two differ.
  let loads = 0
  let finished = 0
  let world: Context | undefined
  let hears = new EventEmitter()

  const page = Object.assign(new EventEmitter(), {
    id,
    ipc: new EventEmitter(),
    zoomFactor: 1,
    setWindowOpenHandler(answers: (asked: { url: string }) => unknown) {
      page.opens = url => answers({ url })
    },
    /** What comes of a page that wants another window. */
    opens: (_url: string): unknown => undefined,
    /** Whether a page that wants to go somewhere gets there. */
    goes(how: 'will-frame-navigate' | 'will-redirect', url: string, isMainFrame: boolean): boolean {
      // `emit` is synchronous, so a listener that prevents the event has changed this before it is
      // returned.
      let may = true
      page.emit(how, { url, isMainFrame, preventDefault: () => (may = false) })
      return may
    },
    isDestroyed: () => isGone,
    navigationHistory: { clear() {} },
    isLoadingMainFrame: () => there(loads > finished),
    invalidate: () => there(undefined),
    send(channel: string, ...values: unknown[]) {
      // Copied at once, so later changes by the sender do not arrive and a value that can't be
      // cloned throws here. The receiver is looked up only on delivery: after a navigation in
      // between, it is the new page's.
      const copies = there(structuredClone(values))
      setImmediate(() => hears.emit(channel, {}, ...copies))
    },
    /** In the page's own world. */
    executeJavaScript: async (code: string) => runInContext(code, there(world)!),
    async loadURL(address: string): Promise<void> {
      there(address)
      const load = ++loads
      page.emit('did-start-navigation', { url: address, isMainFrame: true, isSameDocument: false })
      const answer = await schemes.get(new URL(address).protocol.slice(0, -1))?.({ url: address })
      // If a second load starts while the first waits, `loads` is 2 and the first, numbered 1, is
      // rejected as aborted. Destroying the page meanwhile does the same.
      if (load !== loads || isGone) throw Object.assign(new Error('ERR_ABORTED'), { errno: -3, code: 'ERR_ABORTED' })
      finished = load
      // A scheme without a handler gives no answer and counts as refused; only `data:` addresses
      // do without one.
      if (!answer?.ok && !address.startsWith('data:')) {
        page.emit('did-fail-load', {}, -102, 'ERR_CONNECTION_REFUSED', address, true)
        throw Object.assign(new Error('refused'), { errno: -102, code: 'ERR_CONNECTION_REFUSED' })
      }
      // Set before `open`, which reads it for the `location` of both worlds.
      url = address
      page.emit('did-navigate', {}, url)
      open()
      page.emit('dom-ready')
      page.emit('did-finish-load')
    },
    destroy() {
      isGone = true
      page.emit('destroyed')
    },
  })
  const there = <T>(value: T): T => {
    if (isGone) throw new TypeError('Object has been destroyed')
    return value
  }

  /** Runs the script that stands before the page, in a world of its own. */
  function open(): void {
    // A fresh emitter drops the listeners of the previous document's script.
    hears = new EventEmitter()
    const document = newDocument()
    const seen = { ...document, CustomEvent, URL, File, console, location: new URL(url) }
    // Each world gets its own global object from a separate copy, though the members, such as
    // `document`, are shared. `world` is the page's, `beside` the preload script's.
    world = createContext({ ...seen })
    const beside = createContext({ ...seen })
    for (const one of [world, beside]) runInContext('var window = globalThis, top = globalThis', one)

    const from = () => ({ sender: page, senderFrame: { url, parent: null }, returnValue: undefined as unknown })
    const ipcRenderer = Object.assign(hears, {
      // Arguments and result are both cloned, so neither side can change the other's objects; a
      // missing handler rejects the promise.
      async invoke(channel: string, ...values: unknown[]) {
        const handler = ipcMain.handlers.get(channel)
        if (!handler) throw new Error(`Error invoking remote method '${channel}': No handler registered`)
        return structuredClone(await handler(from(), ...structuredClone(values)))
      },
      send(channel: string, ...values: unknown[]) {
        const copies = structuredClone(values)
        setImmediate(() => {
          for (const ipc of [page.ipc, ipcMain]) ipc.emit(channel, from(), ...copies)
        })
      },
      // Listeners must set `returnValue` before they return, as it is read straight after `emit`.
      sendSync(channel: string, ...values: unknown[]) {
        const event = from()
        ipcMain.emit(channel, event, ...structuredClone(values))
        return structuredClone(event.returnValue)
      },
    })
    const contextBridge = {
      executeInMainWorld({ func, args = [] }: { func: Call; args?: unknown[] }) {
        // The function is rebuilt from its source text, so it can use nothing from its old
        // surroundings except what comes in `args`.
        const inPage = runInContext(`(${func})`, world!) as Call
        return bridged(inPage(...args.map(value => bridged(value, beside, world!))), world!, beside)
      },
    }
    const webUtils = { getPathForFile: () => '' }
    const load = (name: string) => {
      if (!IN_SANDBOX.includes(name)) throw new Error(`module not found: ${name}`)
      return { contextBridge, ipcRenderer, webUtils }
    }
    // The wrapper hands the script `require` and `process` as parameters. The line break before
    // the closing brace keeps a comment on the script's last line from swallowing it.
    const run = runInContext(`(function (require, process) {${readFileSync(preload, 'utf8')}\n})`, beside) as Call
    run(load, { platform: process.platform })
  }
  return page
}

/** Both worlds see the same one. */
function newDocument(): { Document: unknown; document: EventTarget } {
  class Document extends EventTarget {
    #title = ''
    get title(): string {
      return this.#title
    }
    set title(text: string) {
      this.#title = text
    }
  }
  return { Document, document: new Document() }
}

/** A value as it arrives in the other world: functions as stand-ins, and of lists the items alone. */
function bridged(value: unknown, from: Context, to: Context): unknown {
  if (typeof value === 'function') {
    // Arguments travel against the direction of the function and its result with it, hence the
    // swapped worlds.
    return (...given: unknown[]) => bridged(value(...given.map(one => bridged(one, to, from))), from, to)
  }
  if (typeof value !== 'object' || value === null) return value
  // Taken from the receiving world, so that `instanceof` holds there for promises and lists.
  const own = runInContext('({ Promise, Array })', to) as { Promise: PromiseConstructor; Array: ArrayConstructor }
  if (isPromise(value)) {
    return new own.Promise((resolve, reject) => value.then(one => resolve(bridged(one, from, to)), reject))
  }
  if (Array.isArray(value)) return own.Array.from(value, item => bridged(item, from, to))
  if (ArrayBuffer.isView(value) || isDate(value)) return structuredClone(value)
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, bridged(member, from, to)]))
}
