// The desktop behind a browser that is installed on the machine. What no browser has is remembered, or refused.
import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { eventList } from '../../base/event-list.ts'
import { callsOfPages } from '../calls.ts'
import type { Desktop, Display, PermissionRule, WindowOptions } from '../desktop.ts'
import type { DesktopSettings } from '../open.ts'
import { appOrigin } from './addresses.ts'
import { Browser } from './browser.ts'
import { pageClipboard } from './clipboard.ts'
import { settlePermissions } from './permissions.ts'
import { screenPicture } from './screen-picture.ts'
import { platformShell } from './shell.ts'
import { type Claim, claimFolder } from './single-instance.ts'
import { userFolder } from './user-folders.ts'
import { ChromiumWindow, type Ground } from './window.ts'

const PATIENCE_MS = 5000
/** A browser that is lost so often in a short time will not get better by being started once more. */
const LOSSES = 3
const SHORT_MS = 60_000
const USUAL_DISPLAY = { x: 0, y: 0, width: 1920, height: 1080 }

export function openChromiumDesktop(settings: DesktopSettings): Desktop {
  const log = settings.log ?? (() => {})
  const calls = callsOfPages(log)
  const windows = new Set<ChromiumWindow>()
  const events = new Map<string, ReturnType<typeof eventList<never[]>>>()
  const eventsOf = (name: string) => events.get(name) ?? events.set(name, eventList()).get(name)!
  const permitted = new Map<string, Promise<void>>()
  let app: ((address: string) => Response | Promise<Response>) | undefined
  let rule: PermissionRule = () => false
  let browser: Browser | undefined
  let losses: number[] = []
  let ending = false
  let again = false
  let claim: Claim | undefined
  let display: Display = { bounds: USUAL_DISPLAY, workArea: USUAL_DISPLAY, scale: 1 }

  const start = (): Browser => {
    if (browser) return browser
    const started = new Browser(
      {
        name: settings.name,
        folder: join(settings.folder, 'browser'),
        unseen: settings.unseen ?? false,
        developing: settings.developing ?? false,
        softwareRendering: settings.softwareRendering ?? false,
      },
      ({ id, ...news }) => {
        for (const window of windows) {
          if (window.isIn({ id })) window.told(news)
          else if (news.focused) window.told({ focused: false })
        }
      },
    )
    browser = started
    permitted.clear()
    started.session.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      for (const { page } of windows) if (page.isIn(targetId)) page.crashed(status.replace('_', '-'), errorCode)
    })
    started.session.on('Target.targetDestroyed', ({ targetId }) => {
      for (const window of [...windows]) if (window.page.isIn(targetId)) window.closedByPerson()
    })
    started.session
      .send('Emulation.getScreenInfos')
      .then(({ screenInfos }) => {
        const screen = screenInfos.find(info => info.isPrimary) ?? screenInfos[0]
        if (screen) display = displayOf(screen)
      })
      .catch(() => {})
    void started.ended.then(({ code }) => lost(started, code))
    return started
  }

  const lost = (gone: Browser, code: number | null): void => {
    if (ending || browser !== gone) return
    browser = undefined
    if (code === 0) {
      for (const window of [...windows]) window.closedByPerson()
      return
    }
    eventsOf('process lost').tell(...([{ type: 'browser', reason: 'crashed', code: code ?? -1 }] as never[]))
    losses = [...losses.filter(at => at > performance.now() - SHORT_MS), performance.now()]
    for (const window of [...windows]) {
      if (losses.length < LOSSES) window.openAgain()
      else window.failed()
    }
  }

  const end = (code: number): void => {
    ending = true
    claim?.release()
    if (again) spawn(process.execPath, [...process.execArgv, ...process.argv.slice(1)], DETACHED).unref()
    if (settings.end) settings.end(code)
    else process.exit(code)
  }

  const script = (name: string) => readFileSync(join(settings.pageScripts, `${name}.js`), 'utf8')
  const ground: Ground = {
    browser: start,
    patienceMs: settings.patienceMs ?? PATIENCE_MS,
    tabSettings: ({ bridge }) => ({
      calls,
      scripts: {
        pageWorld: script('page-world.chromium'),
        watch: script('watch.chromium'),
        bridge: bridge && script(`${bridge}.chromium`),
      },
      bridgeInFrames: settings.bridgeInFrames ?? false,
      serveApp: address => app?.(address),
      async permit(address) {
        const { origin } = new URL(address)
        if (origin === 'null') return
        if (!permitted.has(origin)) permitted.set(origin, settlePermissions(start().session, origin, rule))
        await permitted.get(origin)
      },
      log,
    }),
    hidden() {
      if (!settings.unseen)
        process.stdout.write(`${settings.name} goes on without a window. Start it again to see it.\n`)
    },
    closed: window => void windows.delete(window),
    notOpened(window, error) {
      // A browser that is lost meanwhile has its windows opened again.
      if (ending || !browser) return
      log(`no window: ${error.message}`)
      window.failed()
    },
  }
  const focused = () => [...windows].find(window => window.is.focused)

  return {
    ready: Promise.resolve(),
    facts: {
      host: 'chromium',
      version: settings.version,
      packaged: false,
      program: process.execPath,
      programWords: process.argv.slice(1, 2),
      applicationFolder: settings.applicationFolder,
      resourcesFolder: settings.resourcesFolder,
      openedAtLogin: false,
      folder: name => userFolder(name),
    },
    channels: calls.channels,
    shell: platformShell(),
    clipboard: pageClipboard(async () => {
      const window = focused() ?? [...windows][0]
      if (!window) throw new Error('there is no page')
      return window.page.session()
    }, log),
    keyStore: {
      available: () => false,
      lock: () => refuse('there is no key store'),
      unlock: () => refuse('there is no key store'),
    },
    // No browser hears keys that are pressed elsewhere.
    shortcuts: { claim: () => false, holds: () => false, dropAll() {} },
    screen: {
      primary: () => display,
      cursor: () => ({ x: 0, y: 0 }),
      async capture(width, height) {
        const picture = await screenPicture()
        return !picture || picture.width === width ? picture : picture.resize(width, height)
      },
    },

    openWindow(options: WindowOptions) {
      const window = new ChromiumWindow(ground, options)
      windows.add(window)
      return window
    },
    windows: () => [...windows],
    focused,
    serveApp(answer) {
      app = answer
    },
    permit(asked) {
      rule = asked
      permitted.clear()
    },
    async clearPages() {
      for (const origin of new Set([appOrigin, ...permitted.keys()]))
        await start().session.send('Storage.clearDataForOrigin', { origin, storageTypes: STORED })
    },
    ask: async ({ cancel }) => cancel,
    choose: async () => [],
    tray: () => ({ destroy() {} }),

    lock(launched) {
      claim = claimFolder(settings.folder, process.argv.slice(2), launched)
      if (claim.first) start()
      return claim.first
    },
    on: (name: string, act: (...told: never[]) => void) => void eventsOf(name).on(act),
    setLoginItem() {},
    claimScheme() {},
    quit() {
      eventsOf('before quit').tell()
      for (const window of [...windows]) window.act('close')
      if (windows.size > 0) return
      eventsOf('will quit').tell()
      ending = true
      void (browser?.close() ?? Promise.resolve()).then(() => end(0))
    },
    exit: end as Desktop['exit'],
    relaunch() {
      again = true
    },
  }
}

const STORED = 'local_storage,indexeddb,shader_cache,service_workers,cache_storage'
const DETACHED = { detached: true, stdio: 'inherit' } as const

function refuse(why: string): never {
  throw new Error(why)
}

type ScreenInfo = { left: number; top: number; width: number; height: number; devicePixelRatio: number } & {
  availLeft: number
  availTop: number
  availWidth: number
  availHeight: number
}

function displayOf(screen: ScreenInfo): Display {
  return {
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    scale: screen.devicePixelRatio,
  }
}
