import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { velloranPaths } from '../../install/base-data-folder.ts'

/** Beside mpv's own keys. In the film's own window, too, only the page's buttons end it. */
const KEYS = `q ignore
Q ignore
ctrl+w ignore
CLOSE_WIN ignore
POWER ignore
STOP ignore
f cycle fullscreen
`

/** Writes the file by which mpv knows what keys do; answers its path. */
export function writeFilmKeys(): string {
  const file = join(velloranPaths().dataDir, 'mpv-input.conf')
  writeFileSync(file, KEYS)
  return file
}
