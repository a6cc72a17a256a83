// The desktop behind a browser that is installed on the machine. What no browser has is remembered, or refused.
import { spawn } from 'node:child_process'
import { eventList } from '../../base/event-list.ts'
import { callsOfPages } from '../calls.ts'
import type { Clipboard, Desktop, DesktopSettings, Facts } from '../desktop.ts'
import { appOrigin } from './addresses.ts'
import { ask } from './boxes/ask.ts'
import { choose } from './boxes/choose.ts'
import type { Session } from './protocol.ts'
import { screenPicture } from './screen-picture.ts'
import { platformShell } from './shell.ts'
import { type Claim, claimFolder } from './single-instance.ts'
import { userFolder } from './user-folders.ts'
import type { ChromiumWindow } from './window.ts'
import { Windows } from './windows.ts'

export function openChromiumDesktop(settings: DesktopSettings): Desktop {
  const calls = callsOfPages(settings.log ?? (() => {}))
  const lists = new Map<string, ReturnType<typeof eventList<unknown[]>>>()
  // Makes the list of a name at its first use, so `on` and `tell` may come in either order and
  // still share one list.
  const events = (name: string) => lists.get(name) ?? lists.set(name, eventList()).get(name)!
  const windows = new Windows(settings, code => {
    events('process lost').tell({ type: 'browser', reason: 'crashed', code })
  })
  /** Without the boxes and choosers, which are windows only here. */
  const own = new Set<ChromiumWindow>()
  // Nothing is taken out of `own`, so `windows.all()` decides which windows are still there.
  const opened = () => windows.all().filter(window => own.has(window))
  const focused = () => opened().find(window => window.is.focused)
  let claim: Claim | undefined
  let again: { words: string[] } | undefined

  // The claim is released before a successor starts, as that one may claim the same folder. With
  // `settings.again` nothing is started here: if it is 7 and `relaunch` was called, `end(0)` exits
  // with 7, otherwise with 0.
  const end = (code: number): void => {
    claim?.release()
    if (again && !settings.again) startAgain(again.words)
    if (settings.end) settings.end(code)
    else process.exit((again && settings.again) || code)
  }

  return {
    ready: Promise.resolve(),
    facts: factsOf(settings),
    channels: calls.channels,
    shell: platformShell(),
    clipboard: pageClipboard(async () => {
      const window = focused() ?? opened()[0]
      if (!window) throw new Error('there is no page')
      return window.page.session()
    }, settings.log),
    keyStore: { available: () => false, lock: noKeyStore, unlock: noKeyStore },
    screen: {
      primary: () => windows.display,
      cursor: () => ({ x: 0, y: 0 }),
      // No picture is passed on as it is, and one of the right size is not resized: 800 by 600
      // asked of 1600 by 1200 is.
      async capture(width, height) {
        const picture = await screenPicture(windows.display)
        return !picture || (picture.width === width && picture.height === height)
          ? picture
          : picture.resize(width, height)
      },
    },

    openWindow(options) {
      const window = windows.open(options, calls)
      own.add(window)
      return window
    },
    windows: opened,
    focused,
    serveApp(answer) {
      windows.app = answer
    },
    permit: rule => windows.permit(rule),
    clearPages: () => windows.clearPages(),
    ask: (box, over) => ask(windows, box, over),
    choose: (choice, over) => choose(windows, choice, over),
    // Nobody sees it: a closed window comes back when the application is started again.
    tray: () => ({ destroy() {} }),

    lock(launched) {
      // Only the first claim on the folder starts the windows. It is kept so that `end` can
      // release it.
      claim = claimFolder(settings.folder, process.argv.slice(2), launched)
      if (claim.first) windows.start()
      return claim.first
    },
    on: (name: string, act: (...told: never[]) => void) => void events(name).on(act as () => void),
    setLoginItem() {},
    claimScheme() {},
    // Windows that are still there after being told to close, boxes included, end the attempt:
    // "will quit" is not told and the process goes on. Another call begins again with "before
    // quit".
    quit() {
      events('before quit').tell()
      for (const window of windows.all()) window.act('close')
      if (windows.all().length > 0) return
      events('will quit').tell()
      void windows.end().then(() => end(0))
    },
    exit: end as Desktop['exit'],
    // Only remembers the words. The new start waits for `end`, so the caller still has to quit or
    // exit.
    relaunch(words = process.argv.slice(2)) {
      again = { words }
    },
  }
}

function factsOf({ version, applicationFolder, resourcesFolder }: DesktopSettings): Facts {
  return {
    version,
    packaged: false,
    program: process.execPath,
    programWords: process.argv.slice(1, 2),
    applicationFolder,
    resourcesFolder,
    openedAtLogin: false,
    needsBrowser: true,
    appOrigin,
    folder: name => userFolder(name),
  }
}

/** Written by a page of ours, which the browser lets do so. */
function pageClipboard(page: () => Promise<Session>, log: (line: string) => void = () => {}): Clipboard {
  const write = async (expression: string): Promise<void> => {
    const session = await page()
    // A browser refuses clipboard writes from a document without focus, and the window may be in
    // the background.
    await session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
    await session.run(expression)
  }
  // Nobody waits for a write, so a failure, also that there is no page, ends in the log and not as
  // an unhandled rejection.
  const tried = (expression: string) => write(expression).catch(error => log(`[clipboard] not written: ${error}`))
  return {
    // As a JSON string, quotes and line breaks in the text stay inside the expression's literal.
    writeText: text => void tried(`navigator.clipboard.writeText(${JSON.stringify(text)})`),
    writePicture(picture) {
      const png = Buffer.from(picture.png()).toString('base64')
      const blob = `new Blob([Uint8Array.fromBase64('${png}')], { type: 'image/png' })`
      void tried(`navigator.clipboard.write([new ClipboardItem({ 'image/png': ${blob} })])`)
    },
  }
}

function noKeyStore(): never {
  throw new Error('there is no key store')
}

/**
 * Keeps the runtime's own flags and the script, and replaces what followed: `node --flag app.js a`
 * with the words `['b']` becomes `node --flag app.js b`. Detached and without a reference, the
 * child doesn't hold this process back.
 */
function startAgain(words: string[]): void {
  spawn(process.execPath, [...process.execArgv, process.argv[1]!, ...words], {
    detached: true,
    stdio: 'inherit',
  }).unref()
}
