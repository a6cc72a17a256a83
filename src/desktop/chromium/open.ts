// The desktop behind a browser that is installed on the machine.
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { callsOfPages } from '../calls.ts'
import type { Desktop, Window, WindowOptions } from '../desktop.ts'
import type { DesktopSettings } from '../open.ts'
import { Browser } from './browser.ts'
import { ChromiumWindow, type WindowHost } from './window.ts'

export function openChromiumDesktop(settings: DesktopSettings): Desktop {
  const log = settings.log ?? (() => {})
  const calls = callsOfPages(log)
  const windows = new Set<ChromiumWindow>()
  let focused: ChromiumWindow | undefined
  let browser: Browser | undefined
  let app: ((address: string) => Response | Promise<Response>) | undefined

  const script = (name: string) => readFileSync(join(settings.pageScripts, `${name}.js`), 'utf8')
  const host: WindowHost = {
    browser() {
      if (browser) return browser
      const folder = join(settings.folder, 'browser')
      mkdirSync(folder, { recursive: true })
      browser = new Browser({ folder, unseen: true, developing: false, softwareRendering: false })
      browser.session.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
        for (const window of windows)
          void window.page.tab.then(tab => tab.id === targetId && window.page.crashed(status, errorCode))
      })
      return browser
    },
    tabSettings: ({ bridge }) => ({
      calls,
      scripts: {
        pageWorld: script('page-world.chromium'),
        watch: script('watch.chromium'),
        bridge: bridge && script(`${bridge}.chromium`),
      },
      bridgeInFrames: settings.bridgeInFrames ?? false,
      serveApp: address => app?.(address),
      log,
    }),
    gone: window => void windows.delete(window),
    focus: window => void (focused = window),
    isFocused: window => focused === window,
  }

  const end = settings.end ?? (code => process.exit(code))
  // What is missing here comes next.
  const desktop: Partial<Desktop> = {
    ready: Promise.resolve(),
    channels: calls.channels,
    openWindow(options: WindowOptions): Window {
      const window = new ChromiumWindow(host, options)
      windows.add(window)
      return window
    },
    windows: () => [...windows],
    focused: () => focused,
    serveApp(answer) {
      app = answer
    },
    quit() {
      for (const window of [...windows]) window.act('destroy')
      void (browser?.close() ?? Promise.resolve()).then(() => end(0))
    },
  }
  return desktop as Desktop
}
