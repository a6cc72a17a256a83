// Runs in a world of its own beside the page: the page's side of the messages. The build puts the bridge script behind it.
import type { PageSide } from '../../page-side.ts'
import { fromBrowser } from '../addresses.ts'
import { asText, fromText } from '../message-text.ts'
import { border } from './border.ts'

/** A function of the browser, in this world only. */
declare const desktopToMain: (text: string) => void
/** Given along with this script. */
declare const desktopPlatform: string
declare const desktopKey: string

type FromMain = { id?: number; value?: unknown; error?: string; channel?: string; values?: unknown[] }

const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
const listeners = new Map<string, Set<(...values: never[]) => void>>()
let last = 0

/** What the debugger reads while the page stands still, and where it leaves the answer. */
const held = { file: undefined as File | undefined, path: '', still: false }

const tell = (message: { id?: number; channel?: string; values?: unknown[]; own?: string }): void =>
  desktopToMain(asText(message))

function fromMain(text: string): void {
  // Scripts of the page run one after another, also those that are called while it stands still.
  if (held.still) return void setTimeout(fromMain, 0, text)
  const { id, value, error, channel, values = [] } = fromText(text) as FromMain
  if (channel !== undefined) {
    for (const listener of [...(listeners.get(channel) ?? [])]) heard(listener, values)
    return
  }
  const call = waiting.get(id!)
  waiting.delete(id!)
  if (error === undefined) call?.resolve(value)
  else call?.reject(new Error(error))
}

/** One listener that throws must not keep the others from hearing it. */
function heard(listener: (...values: never[]) => void, values: unknown[]): void {
  try {
    listener(...(values as never[]))
  } catch (error) {
    reportError(error)
  }
}

// Only the two sides get the door: the page's own world listens by now, and none of the page's scripts has run.
const door = document.createElement('a')
const page = border(door, 'bridge', 'page')
document.dispatchEvent(new MouseEvent('desktop:door', { relatedTarget: door }))

export const side: PageSide = {
  address: fromBrowser(location.href),
  platform: desktopPlatform,
  request: (channel, ...values) =>
    new Promise((resolve, reject) => {
      const id = ++last
      tell({ id, channel, values })
      waiting.set(id, { resolve, reject })
    }),
  send: (channel, ...values) => tell({ channel, values }),
  ask(channel, ...values) {
    // This request never leaves the browser: the main process answers it.
    const request = new XMLHttpRequest()
    request.open('POST', '/desktop:ask', false)
    request.send(asText({ key: desktopKey, channel, values }))
    const { error, value } = fromText(request.responseText) as FromMain
    if (error !== undefined) throw new Error(error)
    return value
  },
  listen(channel, listener) {
    const mine = (...values: never[]) => listener(...values)
    const all = listeners.get(channel) ?? new Set()
    listeners.set(channel, all.add(mine))
    return () => void all.delete(mine)
  },
  pathOf(file) {
    // Only the debugger knows the path of a file, and a page that wants it at once has to stand still for it.
    held.file = file
    held.path = ''
    tell({ own: 'path' })
    held.still = true
    // biome-ignore lint/suspicious/noDebugger: this is the call
    debugger
    held.still = false
    held.file = undefined
    return held.path
  },
  publish: (name, api) => void page.call(0, [name, api]),
}

Object.assign(globalThis, { desktopFromMain: fromMain, desktopHeld: held })
