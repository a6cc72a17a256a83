import { constants, statSync } from 'node:fs'
import { chmod, copyFile, mkdir, rm, rmdir } from 'node:fs/promises'
import { basename, join, sep } from 'node:path'
import { sha256OfLarge } from '../../../base/file-sha256.ts'
import { entriesOf, freeName } from '../../../base/files-and-folders.ts'
import { realOf } from '../../../base/real-of.ts'
import { isRecent } from '../../../base/times.ts'
import { vaultDir } from '../../engine/vault-paths.ts'
import { nameOf, shadowRoot, touchShadow } from './old-files-cache.ts'

/** A program may go on reading what it was given. */
const IN_USE_MS = 24 * 3_600_000

/** In it a folder for each copy and text, whose name tells whether a file is still as it was given. */
const openedRoot = () => join(vaultDir(), 'opened')

/**
 * Where another program may open a file. One from the cache of old files is copied for it: whatever it saves there, the
 * history goes on showing that version.
 */
export async function placeToOpen(path: string): Promise<string> {
  const [file, cache] = [realOf(path), realOf(shadowRoot()) + sep]
  if (!file.startsWith(cache)) return path
  const [copy] = file.slice(cache.length).split('-')
  const digest = await digestOf(file)
  const folder = join(openedRoot(), `${copy}-${digest}`)
  await mkdir(folder, { recursive: true })
  touchShadow(folder)
  void dropOpened()
  const given = join(folder, basename(file))
  if ((await digestOf(given).catch(() => undefined)) === digest) return given
  const place = join(folder, freeName(folder, basename(file)))
  await copyFile(file, place, constants.COPYFILE_FICLONE)
  return place
}

/** Removes what programs were given of a copy, or else long ago. What somebody saved there is theirs, and stays. */
export async function dropOpened(root?: string): Promise<void> {
  for (const { name } of entriesOf(openedRoot())) {
    const folder = join(openedRoot(), name)
    const isDue = root
      ? name.startsWith(`${nameOf(root)}-`)
      : !isRecent(statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0, IN_USE_MS)
    if (!isDue) continue
    for (const entry of entriesOf(folder)) {
      const file = join(folder, entry.name)
      try {
        if (!name.endsWith(`-${await digestOf(file)}`)) continue
        // Windows deletes no file that may only be read.
        await chmod(file, 0o600)
        await rm(file)
      } catch {
        // A program holds it open: the next time will do.
      }
    }
    await rmdir(folder).catch(() => {})
  }
}

/** What tells a file's text from others. */
async function digestOf(file: string): Promise<string> {
  return (await sha256OfLarge(file)).slice(0, 16)
}
