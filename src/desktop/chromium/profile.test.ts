/*
 * Writes a browser profile and a kept zoom into a temporary folder, has `prepareProfile` settle
 * them, and compares the whole preferences file with what should be left.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { prepareProfile } from './profile.ts'

test('the browser begins with the last zoom and a console that hides nothing, asks before it saves, and keeps the rest', () => {
  const folder = tempFolder('profile')
  const file = join(folder, 'Default', 'Preferences')
  mkdirSync(join(folder, 'Default'))
  // The kept zoom wins over the 2 given below: log(1.2) / log(1.2) makes the level 1.
  writeFileSync(join(folder, 'zoom'), '1.2')
  const tools = { 'message-level-filters': '{"warning":false}', 'console.sidebar.width': '{}', theme: '"dark"' }
  writeFileSync(file, JSON.stringify({ kept: 1, devtools: { preferences: tools } }))
  prepareProfile(folder, 2)
  // `toEqual` takes the whole object, so `console.sidebar.width` must be gone, while `kept` and
  // `theme` have to survive.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    kept: 1,
    credentials_enable_service: false,
    autofill: { profile_enabled: false },
    download: { prompt_for_download: true },
    partition: { default_zoom_level: { x: 1 } },
    devtools: {
      preferences: {
        'message-level-filters': '{"verbose":true,"info":true,"warning":true,"error":true}',
        theme: '"dark"',
      },
    },
  })
})
