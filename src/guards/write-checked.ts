import { readFileSync } from 'node:fs'
import { chmod, rm, stat, writeFile } from 'node:fs/promises'
import { posix, win32 } from 'node:path'
import { fittedName } from '../base/fitted-name.ts'
import { flushToDisk } from '../base/flush-to-disk.ts'
import { realOf } from '../base/real-of.ts'
import { type Refused, refused } from '../base/refused.ts'
import { renameOver } from '../base/replace-file.ts'
import { type GuardDeps, whenAllowed } from './write-guard.ts'

/**
 * Saves a text where the page asked for it, if the guard and the person allow it. It goes to the place that they were
 * shown: a link that is exchanged meanwhile leads nowhere. With `was`, it only takes the place of that text.
 */
export function writeChecked(
  path: string,
  text: string,
  deps: GuardDeps,
  was?: string,
): Promise<{ ok: true } | Refused> {
  const { env, links } = deps
  return whenAllowed([{ op: 'write', path }], deps, () =>
    replaceKeepingMode(realOf(path, links, env.platform), text, env.platform, was),
  )
}

let savedAt = 0

async function replaceKeepingMode(
  file: string,
  text: string,
  platform: NodeJS.Platform,
  was: string | undefined,
): Promise<{ ok: true } | Refused> {
  const { basename, dirname, join } = platform === 'win32' ? win32 : posix
  // Two saves of one moment need two names.
  savedAt = Math.max(Date.now(), savedAt + 1)
  const mark = `.velloran-save-${process.pid}-${savedAt.toString(36)}`
  const beside = join(dirname(file), fittedName(`.${basename(file)}`, mark))
  try {
    const old = await stat(file).catch(() => undefined)
    if (old && !old.isFile()) return refused('not saved: that is not a file')
    await writeFile(beside, text, { flag: 'wx', mode: old?.mode })
    if (old) await chmod(beside, old.mode & 0o7777)
    await flushToDisk([beside])
    if (realOf(dirname(file), undefined, platform) !== dirname(file))
      throw new Error('its folder was exchanged meanwhile; save again')
    // The disk took its time until now, in which another program may have written.
    if (was !== undefined && readFileSync(file, 'utf8') !== was)
      throw new Error('the file was changed meanwhile. Look at it once more')
    renameOver(beside, file)
    return { ok: true }
  } catch (error) {
    await rm(beside, { force: true }).catch(() => {})
    return refused(`not saved: ${(error as Error).message}`)
  }
}
