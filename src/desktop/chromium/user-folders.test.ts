/*
 * Checks userFolder against a `user-dirs.dirs` written to a temporary settings folder, which is
 * handed over as the environment, so the real one plays no part.
 */
import { writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { userFolder } from './user-folders.ts'

test('folders are where the person has put them, else at their usual places', () => {
  const XDG_CONFIG_HOME = tempFolder('config')
  writeFileSync(
    join(XDG_CONFIG_HOME, 'user-dirs.dirs'),
    '# made by the desktop\nXDG_PICTURES_DIR="$HOME/Bilder"\nXDG_DOWNLOAD_DIR="/data/new"\n',
  )
  const at = (name: Parameters<typeof userFolder>[0]) => userFolder(name, 'linux', { XDG_CONFIG_HOME })
  expect(at('pictures')).toBe(join(homedir(), 'Bilder'))
  expect(at('downloads')).toBe('/data/new')
  // The file has no line for videos, so the usual name below the home folder is the answer.
  expect(at('videos')).toBe(join(homedir(), 'Videos'))
  expect(at('application data')).toBe(XDG_CONFIG_HOME)
  expect(userFolder('videos', 'darwin', {})).toBe(join(homedir(), 'Movies'))
})
