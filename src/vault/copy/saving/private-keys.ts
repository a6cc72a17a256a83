import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { lastLine } from '../../../base/last-line.ts'
import { kelmStream } from '../../engine/kelm-stream.ts'
import { addHeldBack } from '../../never-share/held-back.ts'
import { heldKeysOf, writeHeldKeys } from '../../never-share/held-keys.ts'
import { holdsSecretsAt } from '../../never-share/ignore-file.ts'
import { keyHeadAt } from '../../never-share/key-head.ts'
import { walkFiles } from '../../never-share/local-walk.ts'
import { lockEssentials } from '../../never-share/lock-block.ts'
import { neverSharedByName } from '../../never-share/never-shared-test.ts'
import { setUnreadHeld } from '../../never-share/unread-held.ts'
import { CONTENT_KEY_NAME, QUARN_DIR } from '../../rules/never-share-rules.ts'
import { unstageByName } from '../record/stage-by-name.ts'
import { addedInStatus, isStagedEntry, stagedSection } from './staged-status.ts'

const STATUS_MS = 1_800_000

export type KeysHeld = { ok: true } | { ok: false; out: string }

/**
 * Takes new private keys out of what is staged, remembers them and locks them out. A file whose first bytes can't be
 * read might be one and stays out of this save, whose hold id names the list of such files.
 */
export async function holdPrivateKeys(root: string, holdId: string): Promise<KeysHeld> {
  if (!existsSync(join(root, QUARN_DIR)) || holdsSecretsAt(root)) return { ok: true }
  const candidates = await stagedKeyNames(root)
  if (!candidates.ok) {
    const why = lastLine(candidates.out, 200) || 'status failed'
    return notSaved(`the files it would take could not be read to keep private keys out (${why})`)
  }
  const heads = candidates.paths.map(path => ({ path, head: keyHeadAt(root, path) }))
  const keys = heads.filter(one => one.head === 'key').map(one => one.path)
  const unread = heads.filter(one => one.head === 'unread').map(one => one.path)
  const held = [...keys, ...unread]
  if (held.length === 0) return { ok: true }
  try {
    await lockOut(root, holdId, keys, unread)
  } catch (error) {
    return notSaved(`a private key it would have taken could not be locked out (${(error as Error).message})`)
  }
  const run = await unstageByName(root, held, { timeoutMs: 120_000 })
  if (run.ok) return { ok: true }
  const why = lastLine(run.out, 200) || 'unstage failed'
  return notSaved(`a private key it would have taken (${held.join(', ')}) could not be unstaged (${why})`)
}

function notSaved(why: string): KeysHeld {
  return { ok: false, out: `the save was not made: ${why}` }
}

async function lockOut(root: string, holdId: string, keys: string[], unread: string[]): Promise<void> {
  const known = heldKeysOf(root)
  writeHeldKeys(root, [...known, ...keys])
  if (unread.length > 0) setUnreadHeld(root, holdId, unread)
  await lockEssentials(root)
  addHeldBack(root, { keys: keys.filter(path => !known.includes(path)), unread })
}

/** Every staged new file whose name is that of a key, also inside new folders. */
async function stagedKeyNames(root: string): Promise<{ ok: true; paths: string[] } | { ok: false; out: string }> {
  const paths = new Set<string>()
  const folders = new Set<string>()
  const isStaged = stagedSection()
  let newFile: string | undefined
  const line = (text: string) => {
    if (!isStaged(text)) return
    const added = addedInStatus(text)
    if (added?.folder) folders.add(added.path)
    // A name may hold a line end: what is no entry is the rest of the one before.
    if (added) newFile = added.folder ? undefined : added.path
    else newFile = newFile === undefined || isStagedEntry(text) ? undefined : `${newFile}\n${text}`
    if (newFile !== undefined && CONTENT_KEY_NAME.test(newFile)) paths.add(newFile)
  }
  const run = await kelmStream(root, ['status'], { offline: true, ceilingMs: STATUS_MS, onLine: line })
  if (!run.ok) return run as { ok: false; out: string }
  const skip = folders.size > 0 ? neverSharedByName(root) : () => true
  for (const folder of folders)
    for (const path of walkFiles(root, folder, skip)) {
      if (CONTENT_KEY_NAME.test(path)) paths.add(path)
    }
  return { ok: true, paths: [...paths] }
}
