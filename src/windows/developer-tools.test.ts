/*
 * Runs the rewriting of the browser's preferences on a temporary file, first by direct calls and
 * then through the watchdog that answers later writes.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../test/support/temp-folder.ts'
import { installPreferencesWatchdog, showAllMessages } from './developer-tools.ts'

test('the console shows every message again, whatever the developer tools remembered or somebody chooses', async () => {
  const file = join(tempFolder('preferences'), 'Preferences')
  const write = (preferences: object) =>
    writeFileSync(file, JSON.stringify({ kept: 1, electron: { devtools: { preferences } } }))
  const levels = () => {
    const { kept, electron } = JSON.parse(readFileSync(file, 'utf8'))
    // What lies outside the developer tools' preferences has to survive each rewrite.
    expect(kept).toBe(1)
    return electron.devtools.preferences
  }
  const all = { 'message-level-filters': '{"verbose":true,"info":true,"warning":true,"error":true}' }
  write({ 'console.sidebar.width': '{}', 'message-level-filters': '{"warning":false}' })
  expect(showAllMessages(file)).toBe(true)
  expect(levels()).toEqual(all)
  expect(showAllMessages(file)).toBe(false)

  // The file is already as wanted, so the watchdog's first look writes nothing and its 200 ms of
  // ignoring notices do not begin; the next write is noticed.
  installPreferencesWatchdog(file)
  write({ other: '1', 'message-level-filters': '{"error":false}' })
  // The watchdog looks only after 100 ms without a notice, hence the polling.
  await expect.poll(levels).toEqual({ other: '1', ...all })
})
