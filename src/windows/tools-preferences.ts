import { readFileSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { asFields } from '../base/json-of.ts'
import { getBaseDataDir } from '../install/base-data-folder.ts'

/** Where the browser keeps what its developer tools remember. */
const SECTIONS = ['electron', 'devtools', 'preferences']
const ALL_LEVELS = '{"verbose":true,"info":true,"warning":true,"error":true}'
const QUIET_MS = 100
/** For this long, the notices are about our own write. */
const OWN_MS = 200

/** Has the console of the developer tools show every message, whatever somebody chose the last time. Answers whether that was new. */
export function showAllMessages(file = preferencesFile()): boolean {
  const preferences = asFields(JSON.parse(readFileSync(file, 'utf8')))
  let map = preferences
  for (const section of SECTIONS) map = map[section] = asFields(map[section])
  const before = JSON.stringify(map)
  delete map['console.sidebar-selected-filter']
  delete map['console.sidebar.width']
  map['message-level-filters'] = ALL_LEVELS
  if (JSON.stringify(map) === before) return false
  writeFileSync(file, JSON.stringify(preferences))
  return true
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
