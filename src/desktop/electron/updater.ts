import type { UpdateInfo } from 'electron-updater'
import type { Release, Updater, UpdaterEvents } from '../desktop.ts'
import { electronUpdater } from './platform.ts'

/** Newer versions of the whole application: each is fetched by itself, and installed when somebody says so. */
export function applicationUpdater(log: (line: string) => void): Updater {
  const { autoUpdater } = electronUpdater()
  const said = (level: string) => (text: unknown) =>
    log(`[updater] ${level} ${typeof text === 'string' ? text : JSON.stringify(text)}`)
  Object.assign(autoUpdater, {
    autoDownload: true,
    autoInstallOnAppQuit: false,
    allowDowngrade: false,
    allowPrerelease: false,
    fullChangelog: false,
    logger: { info: said('info'), debug: said('debug'), warn: said('warn'), error: said('error') },
  })
  return {
    join(events: UpdaterEvents) {
      autoUpdater.on('checking-for-update', () => events.checking())
      autoUpdater.on('update-available', info => events.available(releaseOf(info)))
      autoUpdater.on('update-not-available', info => events.notAvailable(releaseOf(info)))
      autoUpdater.on('download-progress', progress => events.progress(progress))
      autoUpdater.on('update-downloaded', info => events.downloaded(releaseOf(info)))
      autoUpdater.on('error', error => events.error(error.message))
    },
    async check() {
      const found = await autoUpdater.checkForUpdates()
      return found ? releaseOf(found.updateInfo) : undefined
    },
    quitAndInstall: () => autoUpdater.quitAndInstall(false, true),
  }
}

function releaseOf({ version, releaseDate, releaseNotes }: UpdateInfo): Release {
  return { version, releaseDate, releaseNotes }
}
