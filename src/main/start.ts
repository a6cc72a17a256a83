import { join } from 'node:path'
import { carryEarlierUserData } from '../app/app-data.ts'
import { startBootClock } from '../app/boot-clock.ts'
import { guardAgainstCrashes, inGpuSafeMode } from '../app/crash-guard.ts'
import { installMainLog, openMainLog } from '../app/main-log.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { openDesktop } from '../desktop/open.ts'
import { senderRefusal } from '../guards/who-may-call.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { setDesktopPlatform } from '../install/desktop-platform.ts'
import { identity } from '../install/identity.ts'
import { startVault } from '../vault/start.ts'
import { hearOpenedAddresses, takeSecondStart } from '../windows/outside-calls.ts'
import { readEnvFile } from './env-file.ts'
import { type Install, thisInstall } from './install.ts'
import { choosePage, isDevelopmentRun } from './page-place.ts'
import { endInOrder } from './quit.ts'
import { registerChannels } from './register-channels.ts'
import type { Run } from './run.ts'
import { inOrder } from './steps.ts'
import { whenReady } from './when-ready.ts'

/** Velloran starts: here what comes before the platform is ready, in `whenReady` the window and all that runs beside it. */
export async function start(): Promise<void> {
  startBootClock()
  const install = thisInstall()
  let desktop: Desktop | undefined
  setDesktopPlatform({
    userDataDir: getBaseDataDir,
    trash: async path => desktop?.shell.trash(path),
    resourcesPath: install.resourcesFolder,
    isPackaged: install.isPackaged,
  })
  // An install that can't say which one it is must not write into the folders of another.
  identity()
  installMainLog(process.env.VELLORAN_CONSOLE === '1')
  inOrder(install, [
    ['earlier data carried over', () => carryEarlierUserData(getBaseDataDir())],
    ['environment file read', ({ applicationFolder }) => readEnvFile(join(applicationFolder, '.env.local'))],
  ])
  desktop = openOnce(install)
  const run: Run = {
    install,
    desktop,
    page: choosePage(install),
    isDev: isDevelopmentRun(install),
    wipesPages: false,
  }
  inOrder(run, [
    ['way to the end', endInOrder],
    ['channels guarded', ({ desktop, page }) => desktop.channels.guard(senderRefusal(page.origin))],
    ['links claimed', claimLinks],
    ['vault started', startVaultHere],
    ['channels registered', registerChannels],
  ])
  await desktop.ready
  whenReady(run)
}

/** Opens the desktop; where Velloran runs already, that one gets the words of this start, which ends here. */
function openOnce(install: Install): Desktop {
  const safeMode = inGpuSafeMode()
  const desktop = openDesktop({
    name: identity().productName,
    version: install.version,
    folder: getBaseDataDir(),
    applicationFolder: install.applicationFolder,
    resourcesFolder: install.resourcesFolder,
    pageScripts: join(install.applicationFolder, 'dist', 'page-scripts'),
    developing: isDevelopmentRun(install),
    softwareRendering: safeMode,
    unseen: process.env.VELLORAN_UNSEEN === '1',
    log: line => console.log(line),
  })
  const isFirst = desktop.lock(takeSecondStart)
  openMainLog(isFirst)
  if (!isFirst) {
    console.warn('[main] another instance holds the single-instance lock, exiting 0')
    desktop.exit(0)
  }
  guardAgainstCrashes(desktop, safeMode)
  return desktop
}

function claimLinks({ desktop }: Run): void {
  desktop.claimScheme(identity().protocol)
  hearOpenedAddresses(desktop)
}

function startVaultHere({ install }: Run): void {
  process.env.VELLORAN_CLIENT_VERSION = install.version
  process.env.VELLORAN_CLIENT_SURFACE = 'desktop'
  startVault()
}
