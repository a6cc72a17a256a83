import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { lightOrDark } from '../app/boot-look.ts'
import { inOrder, startBootClock } from '../app/boot-steps.ts'
import { guardAgainstCrashes, inGpuSafeMode } from '../app/crash-guard.ts'
import { carryEarlierUserData } from '../app/earlier-data.ts'
import { installMainLog, openMainLog } from '../app/logs.ts'
import { DEFAULT_ZOOM } from '../app/zoom.ts'
import { readableText } from '../base/readable-text.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { openDesktop } from '../desktop/open.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { setDesktopPlatform } from '../install/desktop-platform.ts'
import { identity } from '../install/install-identity.ts'
import { adoptLoginPathInBackground } from '../install/login-shell-path.ts'
import { forgetCaller } from '../vault/service/call-environment.ts'
import { beginWithAllMessages } from '../windows/developer-tools.ts'
import { withFullPath } from '../windows/open-path.ts'
import { isDevelopmentRun } from './page-source.ts'
import { type Install, thisInstall } from './where-installed.ts'

export type Opened = { install: Install; desktop: Desktop }

/**
 * Opens the desktop, before all that takes long to load. Where Velloran runs already, this process ends here, and that one
 * gets its words.
 */
export function openOnce(launched: (words: string[]) => void): Opened {
  startBootClock()
  const install = thisInstall()
  forgetCaller()
  process.env.VELLORAN_CLIENT_VERSION = install.version
  process.env.VELLORAN_CLIENT_SURFACE = 'desktop'
  let desktop: Desktop | undefined
  setDesktopPlatform({
    userDataDir: getBaseDataDir,
    trash: async path => desktop?.shell.trash(path),
    resourcesPath: install.resourcesFolder,
    isPackaged: install.isPackaged,
  })
  // An install that can't say which one it is must not write into the folders of another.
  identity()
  // Whoever develops the page follows the log in their terminal.
  const echo = isDevelopmentRun(install) || process.env.VELLORAN_CONSOLE === '1'
  installMainLog(echo)
  inOrder(install, [
    ['environment file read', ({ applicationFolder }) => readEnvFile(join(applicationFolder, '.env.local'))],
    ['named path completed', () => void (process.argv = withFullPath(process.argv))],
  ])
  const safeMode = inGpuSafeMode()
  desktop = openDesktop({
    name: identity().productName,
    version: install.version,
    folder: getBaseDataDir(),
    applicationFolder: install.applicationFolder,
    resourcesFolder: install.resourcesFolder,
    pageScripts: join(install.applicationFolder, 'dist', 'page-scripts'),
    developing: isDevelopmentRun(install),
    softwareRendering: safeMode,
    firstZoom: DEFAULT_ZOOM,
    look: lightOrDark,
    appId: identity().appId,
    startsShown: !process.argv.includes('--hidden'),
    unseen: process.env.VELLORAN_UNSEEN === '1',
    again: Number(process.env.VELLORAN_AGAIN) || undefined,
    log: line => console.log(line),
  })
  const isFirst = desktop.lock(launched)
  openMainLog(isFirst)
  if (!isFirst) {
    console.warn('[main] another instance holds the single-instance lock, exiting 0')
    process.stdout.write('Velloran runs already: its window comes to the front\n')
    desktop.exit(0)
  }
  // Two at a time would take half-copied folders for whole ones. The platform reads none of this before it is ready.
  inOrder(install, [
    ['earlier data carried over', () => carryEarlierUserData(getBaseDataDir())],
    ['console messages shown', () => beginWithAllMessages(echo)],
  ])
  guardAgainstCrashes(desktop, safeMode)
  void completeSearchPath(install, echo)
  return { install, desktop }
}

/** Sets what an environment file says and the environment itself leaves open. Quotes stay in the values. */
export function readEnvFile(file: string, env = process.env): void {
  for (const line of (readableText(file) ?? '').split('\n')) {
    const [, key, value] = /^([^=#][^=]*)=(.*)$/.exec(line.trim()) ?? []
    if (key) env[key.trim()] ||= value!.trim()
  }
}

/**
 * Has the programs that we start find others: with the person's own search path, on Windows with our runtime first. With
 * `echo` the terminal hears of it.
 */
async function completeSearchPath({ resourcesFolder, applicationFolder }: Install, echo: boolean): Promise<void> {
  const say = (text: string) => void (echo && process.stdout.write(`[runtime] ${text}\n`))
  if (process.platform === 'win32') {
    const places = [join(resourcesFolder, 'msvc'), join(applicationFolder, 'resources', 'msvc')]
    const found = places.find(existsSync)
    if (found) process.env.PATH = [found, process.env.PATH].filter(Boolean).join(delimiter)
    say(found ? `prepended ${found} to PATH` : `msvc bundle not found (checked: ${places.join(', ')})`)
    return
  }
  const adopted = await adoptLoginPathInBackground()
  if (!adopted) return
  say(
    `PATH ${adopted.fromShell ? 'from the login shell' : 'not given by the login shell; the floor added'}: ${adopted.after}`,
  )
}
