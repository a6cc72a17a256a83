import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { WebSocket } from 'ws'

type Commands = ProtocolMapping.Commands
const LOOK_MS = 20
const PATIENCE_MS = 20_000

/** Somebody who sees the windows of an application, and uses them with mouse and keyboard. */
export type PersonAtWindow = {
  /** The window whose title or address has these words, as soon as it is there. */
  window(words: string): Promise<SeenPage>
  /** Ends the browser as a fault of its own would. */
  crashBrowser(): Promise<void>
  /** Another display comes, and is the first one from then on. */
  plugIn(display: { left: number; top: number; width: number; height: number }): Promise<void>
  leave(): void
}
export type Place = { x: number; y: number }
export type SeenPage = {
  /** All that can be read in it. */
  text(): Promise<string>
  /** Waits until these words can be read. */
  sees(words: string): Promise<void>
  /** Clicks what bears these words, or what a selector finds; twice for a double click. */
  click(words: string, times?: number): Promise<void>
  /** From one place in the page to another. */
  drag(from: Place, to: Place): Promise<void>
  /** Turns the wheel over what a selector finds, with a key such as "Ctrl" held down. */
  wheel(selector: string, by: number, key: string): Promise<void>
  type(text: string): Promise<void>
  /** A key by its name, such as "Enter", or "Ctrl+l". */
  press(key: string): Promise<void>
  /** Puts files into a file field, as dropping them would. */
  drop(selector: string, files: string[]): Promise<void>
  /** Drops files and folders from elsewhere onto the page. */
  dragIn(paths: string[]): Promise<void>
  /** Makes the window this large. */
  size(width: number, height: number): Promise<void>
  /** PNG, in light or dark. */
  picture(look?: 'light' | 'dark'): Promise<Buffer>
  run(expression: string): Promise<unknown>
  /** Loads the page anew, and waits until something stands there again. */
  reload(): Promise<void>
  close(): Promise<void>
  /** Waits until the window is no more. */
  gone(): Promise<void>
}

/** `folder` is the application's data folder. */
export async function personAtWindow(folder: string): Promise<PersonAtWindow> {
  const [port, path] = await until('the browser', () => {
    // Electron keeps what is its own in the data folder itself.
    const file = [join(folder, 'browser'), folder].map(it => join(it, 'DevToolsActivePort')).find(existsSync)
    // It may be half written.
    return file && /^(\d+)\n(.+)$/.exec(readFileSync(file, 'utf8'))?.slice(1)
  })
  const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`)
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject))
  const waiting = new Map<number, { sessionId?: string; resolve(value: never): void; reject(error: Error): void }>()
  socket.on('message', data => {
    const { id, result, error, method, params } = JSON.parse(String(data))
    // What a page was asked as it closed has no answer.
    if (method === 'Target.detachedFromTarget')
      for (const one of waiting.values()) if (one.sessionId === params.sessionId) one.reject(new Error('it is closed'))
    if (error) waiting.get(id)?.reject(new Error(error.message))
    else waiting.get(id)?.resolve(result as never)
    waiting.delete(id)
  })
  let last = 0
  const send = <M extends keyof Commands>(
    method: M,
    params?: Commands[M]['paramsType'][0],
    sessionId?: string,
  ): Promise<Commands[M]['returnType']> =>
    new Promise((resolve, reject) => {
      waiting.set(++last, { sessionId, resolve, reject })
      socket.send(JSON.stringify({ id: last, method, params, sessionId }))
    })

  return {
    async window(words) {
      return until(`a window "${words}"`, async () => {
        const { targetInfos } = await send('Target.getTargets')
        const found = targetInfos.find(({ type, title, url }) => {
          const isPage = type === 'page' || (type === 'other' && /^(http|data)/.test(url))
          return isPage && (title.includes(words) || url.includes(words))
        })
        if (!found) return undefined
        try {
          const { sessionId } = await send('Target.attachToTarget', { targetId: found.targetId, flatten: true })
          const page = seenPage(found.targetId, (method, params) => send(method, params, sessionId))
          // Nobody uses a page before there is something to see.
          if (!(await page.run('document.body?.childNodes.length'))) return undefined
          const isGone = async () => {
            const { targetInfos } = await send('Target.getTargets')
            return !targetInfos.some(({ targetId }) => targetId === found.targetId) || undefined
          }
          return { ...page, gone: async () => void (await until('its end', isGone)) }
        } catch {
          // That one was just closing.
          return undefined
        }
      })
    },
    async crashBrowser() {
      const gone = new Promise(resolve => socket.once('close', resolve))
      send('Browser.crash').catch(() => {})
      await gone
    },
    async plugIn(display) {
      const { screenInfo } = await send('Emulation.addScreen', display)
      await send('Emulation.setPrimaryScreen', { screenId: screenInfo.id })
    },
    leave: () => socket.close(),
  }
}

type Send = <M extends keyof Commands>(
  method: M,
  params?: Commands[M]['paramsType'][0],
) => Promise<Commands[M]['returnType']>

function seenPage(targetId: string, send: Send): Omit<SeenPage, 'gone'> {
  const run = async (expression: string): Promise<unknown> => {
    const { result, exceptionDetails } = await send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }
  const press = async (key: string): Promise<void> => {
    const parts = key.split(/\+(?=.)/)
    const last = parts.pop()!
    const modifiers = parts.reduce((sum, part) => sum | MODIFIERS[part]!, 0)
    // The codes of other marks are those of keys that move the cursor or delete.
    const code = CODES[last] ?? (/^[a-z0-9]$/i.test(last) ? last.toUpperCase().charCodeAt(0) : 0)
    const text = last === 'Enter' ? '\r' : last.length === 1 && !(modifiers & ~8) ? last : undefined
    const known = { key: last, windowsVirtualKeyCode: code, modifiers }
    const down = { type: text ? ('keyDown' as const) : ('rawKeyDown' as const), ...known, ...(text && { text }) }
    // The window may be gone by what the key does.
    await send('Input.dispatchKeyEvent', down).catch(() => {})
    await send('Input.dispatchKeyEvent', { type: 'keyUp', ...known }).catch(() => {})
  }
  const text = async () => String(await run('document.body?.innerText ?? ""'))
  return {
    run,
    press,
    text,
    async sees(words) {
      let seen = ''
      const look = async () => (seen = await text()).includes(words) || undefined
      await until(`"${words}"`, look).catch(error => {
        throw new Error(`${error.message}; there was:\n${seen}`)
      })
    },
    async click(words, times = 1) {
      let last: Place | undefined
      // Nobody hits what is still moving.
      const standsStill = async () => {
        const before = last
        last = (await run(`(${placeOf})(${JSON.stringify(words)})`)) as Place | undefined
        return last && before?.x === last.x && before.y === last.y ? last : undefined
      }
      const place = await until(`something to click: ${words}`, standsStill).catch(async error => {
        throw new Error(`${error.message}; there was:\n${await text()}`)
      })
      for (let clickCount = 1; clickCount <= times; clickCount++) {
        const at = { ...place, button: 'left' as const, clickCount }
        await send('Input.dispatchMouseEvent', { type: 'mousePressed', ...at })
        await send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at }).catch(() => {})
      }
    },
    async drag(from, to) {
      const mouse = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', place: Place) =>
        send('Input.dispatchMouseEvent', { type, ...place, button: 'left', clickCount: 1 })
      await mouse('mousePressed', from)
      await mouse('mouseMoved', to)
      await mouse('mouseReleased', to).catch(() => {})
    },
    async wheel(selector, deltaY, key) {
      const place = (await run(`(${placeOf})(${JSON.stringify(selector)})`)) as Place
      const turned = { type: 'mouseWheel' as const, deltaX: 0, deltaY, modifiers: MODIFIERS[key]! }
      await send('Input.dispatchMouseEvent', { ...turned, ...place })
    },
    async type(letters) {
      for (const letter of letters) await press(letter)
    },
    async drop(selector, files) {
      const { root } = await send('DOM.getDocument')
      const { nodeId } = await send('DOM.querySelector', { nodeId: root.nodeId, selector })
      await send('DOM.setFileInputFiles', { nodeId, files })
    },
    async dragIn(files) {
      const data = { items: [], files, dragOperationsMask: 1 }
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
        await send('Input.dispatchDragEvent', { type, x: 100, y: 100, data })
    },
    async size(width, height) {
      await send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false })
    },
    async picture(look) {
      const features = look ? [{ name: 'prefers-color-scheme', value: look }] : []
      await send('Emulation.setEmulatedMedia', { features })
      return Buffer.from((await send('Page.captureScreenshot', { format: 'png' })).data, 'base64')
    },
    async reload() {
      await run('window.isOld = true; void setTimeout(() => location.reload())')
      // What a page is asked as it goes has no answer.
      const isNew = () => run('(!window.isOld && document.body?.childNodes.length) || undefined').catch(() => undefined)
      await until('the page', isNew)
    },
    async close() {
      await send('Target.closeTarget', { targetId })
    },
  }
}

const MODIFIERS: Record<string, number> = { Alt: 1, Ctrl: 2, Meta: 4, Shift: 8 }
const CODES: Record<string, number> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
  F5: 116,
  F12: 123,
}

/** Runs in the page: the middle of the smallest thing that bears the words. */
const placeOf = `words => {
  let found
  try { found = document.querySelector(words) } catch {}
  if (!found) {
    const all = [...document.querySelectorAll('button, a, input, select, label, [role], [aria-label], summary, span, p, li')]
    const seen = all.filter(it => it.checkVisibility() && !it.closest('.hide'))
    const bears = it => [it.getAttribute('aria-label'), it.title, it.innerText, it.placeholder]
    found = seen.find(it => bears(it).some(text => text?.trim() === words)) ?? seen.findLast(it => it.innerText?.includes(words))
  }
  // Nobody clicks what can't be clicked yet.
  if (!found || found.closest(':disabled')) return
  found.scrollIntoView({ block: 'nearest' })
  const { x, y, width, height } = found.getBoundingClientRect()
  return { x: x + width / 2, y: y + height / 2 }
}`

async function until<T>(what: string, look: () => T | undefined | Promise<T | undefined>): Promise<T> {
  const deadline = performance.now() + PATIENCE_MS
  for (;;) {
    const found = await look()
    if (found !== undefined) return found
    if (performance.now() > deadline) throw new Error(`${what} did not come`)
    await new Promise(later => setTimeout(later, LOOK_MS))
  }
}
