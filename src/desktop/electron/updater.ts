import type { AppUpdater, UpdateInfo } from 'electron-updater'
import type { Release, Updater, UpdaterEvents } from '../desktop.ts'
import { electronUpdater } from './platform.ts'

/** Newer versions of the whole application: each is fetched by itself, and installed when somebody says so. */
export function applicationUpdater(log: (line: string) => void): Updater {
  const joined: UpdaterEvents[] = []
  let loaded: AppUpdater | undefined
  // It takes a while to load, and the window comes before the first check.
  const updater = () => {
    loaded ??= prepared(log)
    for (const events of joined.splice(0)) tellOf(loaded, events)
    return loaded
  }
  return {
    join: events => void joined.push(events),
    async check() {
      const found = await updater().checkForUpdates()
      // What goes wrong while it is fetched comes as an event, too.
      found?.downloadPromise?.catch(() => {})
      return found ? releaseOf(found.updateInfo) : undefined
    },
    quitAndInstall: () => updater().quitAndInstall(false, true),
  }
}

function prepared(log: (line: string) => void): AppUpdater {
  const { autoUpdater } = electronUpdater()
  const said = (level: string) => (text: unknown) =>
    log(`[updater] ${level} ${typeof text === 'string' ? text : JSON.stringify(text)}`)
  return Object.assign(autoUpdater, {
    autoDownload: true,
    autoInstallOnAppQuit: false,
    allowDowngrade: false,
    allowPrerelease: false,
    fullChangelog: false,
    logger: { info: said('info'), debug: said('debug'), warn: said('warn'), error: said('error') },
  })
}

function tellOf(updater: AppUpdater, events: UpdaterEvents): void {
  updater.on('checking-for-update', () => events.checking())
  updater.on('update-available', info => events.available(releaseOf(info)))
  updater.on('update-not-available', info => events.notAvailable(releaseOf(info)))
  updater.on('download-progress', progress => events.progress(progress))
  updater.on('update-downloaded', info => events.downloaded(releaseOf(info)))
  updater.on('error', error => events.error(error.message))
}

function releaseOf({ version, releaseDate, releaseNotes }: UpdateInfo): Release {
  return { version, releaseDate, releaseNotes }
}
