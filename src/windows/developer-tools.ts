import { existsSync, readFileSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { asFields } from '../base/json-of.ts'
import { withAllMessages } from '../desktop/all-messages.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'

const QUIET_MS = 100
/** For this long, the notices are about our own write. */
const OWN_MS = 200

/** Has the console of the developer tools show every message, whatever somebody chose the last time. Answers whether that was new. */
export function showAllMessages(file = preferencesFile()): boolean {
  const preferences = asFields(JSON.parse(readFileSync(file, 'utf8')))
  const electron = asFields(preferences.electron)
  const tools = asFields(electron.devtools)
  const before = asFields(tools.preferences)
  const after = withAllMessages(before)
  if (JSON.stringify(after) === JSON.stringify(before)) return false
  preferences.electron = { ...electron, devtools: { ...tools, preferences: after } }
  writeFileSync(file, JSON.stringify(preferences))
  return true
}

/** The same at the start, while the browser has not read its file yet. With `echo` the terminal hears of it. */
export function beginWithAllMessages(echo: boolean): void {
  const file = preferencesFile()
  if (!existsSync(file)) return
  try {
    if (showAllMessages(file) && echo) process.stdout.write(`[DevTools] the console shows every message: ${file}\n`)
  } catch (error) {
    if (echo) process.stderr.write(`[DevTools] ${(error as Error).message}\n`)
  }
}

/** Keeps it so while the application runs. */
export function installPreferencesWatchdog(file = preferencesFile()): void {
  let timer: NodeJS.Timeout | undefined
  let ownUntil = 0
  const look = () => {
    if (Date.now() < ownUntil) return
    try {
      if (showAllMessages(file)) ownUntil = Date.now() + OWN_MS
    } catch {}
  }
  look()
  try {
    // Without the file there is nothing to watch: the browser makes it later, with what it wants.
    const watcher = watch(file, { persistent: false }, () => {
      clearTimeout(timer)
      timer = setTimeout(look, QUIET_MS).unref()
    })
    watcher.on('error', () => watcher.close())
  } catch {}
}

function preferencesFile(): string {
  return join(getBaseDataDir(), 'Preferences')
}
