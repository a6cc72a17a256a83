import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { eventList } from '../base/event-list.ts'
import { readJsonOr } from '../base/json-file.ts'
import { asFields } from '../base/json-of.ts'
import { paced } from '../base/pace.ts'
import { type Refused, refused } from '../base/refused.ts'
import type { Desktop, Release } from '../desktop/desktop.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'
import { onUpdateRequired } from '../vault/cloud/update-required.ts'

const FIRST_MS = 30_000
const HOURLY_MS = 3_600_000
const AFTER_RESUME_MS = 90_000
const RETRY_MS = 180_000
const RETRY_MOST_MS = 1_800_000
const AFTER_LOAD_MS = 1500
const HIDDEN = '.update-was-hidden'
const TRIED = 'update-tried.json'
export type UpdaterEvent = { kind: UpdaterKind; payload?: unknown; at: number }
type UpdaterKind = 'checking' | 'available' | 'not-available' | 'progress' | 'downloaded' | 'error' | 'required'

/** What the page hears of newer versions. */
export const updaterEvent = eventList<[event: UpdaterEvent]>()

type SelfUpdateNeeds = {
  desktop: Pick<Desktop, 'updater' | 'facts' | 'on'>
  /** Whether the page can't hear anything yet. */
  pageIsLoading(): boolean
  /** Whether there is a main window that nobody sees. */
  isHidden(): boolean
  isQuitting(): boolean
  startQuitting(): void
}
export type SelfUpdate = {
  checkNow(): Promise<{ ok: true; dev?: true; version?: string | null } | Refused>
  applyNow(): { ok: true; already?: true } | Refused
  /** Checks from now on, again and again. */
  schedule(): void
  /** The main window's page has loaded, and may not know of a release yet. */
  pageLoaded(): void
}

/** Newer versions of the application: fetched by the platform's updater, installed when the person says so. */
export function selfUpdate(needs: SelfUpdateNeeds): SelfUpdate {
  const { updater, facts } = needs.desktop
  let downloaded: (Release & { triedBefore: boolean }) | undefined
  const tell = (kind: UpdaterKind, payload?: unknown) =>
    updaterEvent.tell({ kind, ...(payload !== undefined && { payload }), at: Date.now() })

  updater?.join({
    checking() {
      log('checking-for-update')
      tell('checking')
    },
    available({ version, releaseDate }) {
      log(`update-available v${version}`)
      tell('available', { version, releaseDate })
    },
    notAvailable({ version }) {
      log(`update-not-available (current=${facts.version}, latest=${version})`)
      tell('not-available', { version })
    },
    progress({ percent = 0, bytesPerSecond = 0, transferred = 0, total = 0 }) {
      tell('progress', { percent: Math.round(percent), bytesPerSecond, transferred, total })
    },
    downloaded({ version, releaseDate, releaseNotes }) {
      log(`update-downloaded v${version}`)
      downloaded = { version, releaseDate, releaseNotes, triedBefore: triedVersion() === version }
      log(
        downloaded.triedBefore
          ? `v${version} was tried and this is still ${facts.version}: the install was declined or failed; offered, never started`
          : `v${version} staged, offered as Restart now`,
      )
      if (!needs.pageIsLoading()) tell('downloaded', downloaded)
    },
    error(message) {
      logError(`error ${message}`)
      tell('error', { message })
    },
  })

  onUpdateRequired(required => {
    log(`the vault requires client ${required.minimum} or newer (running ${facts.version})`)
    tell('required', required)
    updater?.check().catch((error: Error) => logError(`check after floor: ${error.message}`))
  })

  return {
    async checkNow() {
      if (!facts.packaged) return { ok: true, dev: true }
      if (!updater) return refused('this build does not update itself')
      try {
        return { ok: true, version: (await updater.check())?.version ?? null }
      } catch (error) {
        return refused((error as Error).message)
      }
    },
    applyNow() {
      if (needs.isQuitting()) return { ok: true, already: true }
      if (!updater || !downloaded) return refused('no newer version is ready to install')
      if (needs.isHidden()) writeMark(HIDDEN, '1')
      writeMark(TRIED, JSON.stringify({ version: downloaded.version, at: Date.now() }))
      needs.startQuitting()
      updater.quitAndInstall()
      return { ok: true }
    },
    schedule() {
      if (!updater) return
      const checkAfter = checks(() => updater.check())
      checkAfter(FIRST_MS, 'initial')
      setInterval(() => checkAfter(0, 'hourly'), paced(HOURLY_MS)).unref()
      needs.desktop.on('resumed', () => checkAfter(AFTER_RESUME_MS, 'resume'))
    },
    pageLoaded() {
      if (downloaded) setTimeout(() => tell('downloaded', downloaded), paced(AFTER_LOAD_MS)).unref()
    },
  }
}

/** One check at a time is waited for; one that fails is tried again, each time after a longer wait. */
function checks(check: () => Promise<unknown>): (ms: number, label: string) => void {
  let timer: NodeJS.Timeout | undefined
  let retryMs = RETRY_MS
  const checkAfter = (ms: number, label: string) => {
    clearTimeout(timer)
    timer = setTimeout(async () => {
      try {
        await check()
        retryMs = RETRY_MS
      } catch (error) {
        log(`${label} check failed: ${(error as Error).message}, retrying in ${retryMs / 60_000} min`)
        checkAfter(retryMs, 'retry')
        retryMs = Math.min(retryMs * 2, RETRY_MOST_MS)
      }
    }, paced(ms)).unref()
  }
  return checkAfter
}

/** Whether this start follows an update that was installed while nobody saw the window; the first to ask hears it. */
export function wasUpdatedHidden(): boolean {
  const mark = join(getBaseDataDir(), HIDDEN)
  const isThere = existsSync(mark)
  try {
    rmSync(mark, { force: true })
  } catch {}
  return isThere
}

/** The release that the person last asked to install. */
function triedVersion(): unknown {
  return asFields(readJsonOr<unknown>(join(getBaseDataDir(), TRIED), null)).version
}

/** A mark that can't be written stops no install. */
function writeMark(name: string, text: string): void {
  try {
    writeFileSync(join(getBaseDataDir(), name), text)
  } catch {}
}

const log = (text: string) => console.log(`[updater] ${text}`)
const logError = (text: string) => console.error(`[updater] ${text}`)
