import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { lastLine } from '../../../../base/texts.ts'
import { detailSaid } from '../../../engine/older-saves.ts'
import { stageByName, unstageByName } from '../../../engine/stage.ts'
import { readPosition } from '../../../history/position.ts'
import { lockEssentials } from '../../../never-share/lock-block.ts'
import { holdsSecretsAt } from '../../../never-share/nothing-preset.ts'
import {
  heldKeysOf,
  isPrivateKeyHead,
  keyHeadAt,
  setUnreadHeld,
  writeHeldKeys,
} from '../../../never-share/private-keys.ts'
import { QUARN_DIR } from '../../../rules/own-folders.ts'
import { textAtRevision } from '../../files/file-at.ts'
import { notSaved } from './commit-refusal.ts'
import { addHeldBack } from './held-back.ts'
import { exactNames, stagedKeyNames } from './staged-key-names.ts'

type KeysHeld = { ok: true } | { ok: false; out: string }

/**
 * Takes new private keys out of what is staged, remembers them and locks them out. A file whose first bytes can't be
 * read might be one and stays out of this save, whose hold id names the list of such files.
 */
export async function holdPrivateKeys(root: string, holdId: string): Promise<KeysHeld> {
  if (!existsSync(join(root, QUARN_DIR)) || holdsSecretsAt(root)) return { ok: true }
  const candidates = await stagedKeyNames(root)
  if (!candidates.ok) {
    // An older copy is told of as one.
    if (detailSaid(candidates.out) !== candidates.out) return candidates
    const why = lastLine(candidates.out, 200) || 'status failed'
    return notSaved(`the files it would take could not be read to keep private keys out (${why})`)
  }
  const exact = await exactNames(root, candidates)
  if (!exact) return notSaved('the files it would take could not be read to keep private keys out')
  const heads = [...new Set([...candidates.staged, ...exact])].map(path => ({ path, head: keyHeadAt(root, path) }))
  const withHead = (head: string) => heads.filter(one => one.head === head).map(one => one.path)
  const keys = [...withHead('key'), ...candidates.further.filter(path => keyHeadAt(root, path) === 'key')]
  const unread = withHead('unread')
  const again = await lookedAtAgain(root, withHead('not'))
  const changed = await becameKeys(root, candidates.changed)
  if (!again.ok || keys.length + changed.length + unread.length === 0) return again
  try {
    await lockOut(root, holdId, keys, unread)
  } catch (error) {
    return notSaved(`a private key it would have taken could not be locked out (${(error as Error).message})`)
  }
  addHeldBack(root, { keys: changed, unread: [] })
  const held = [...keys, ...changed, ...unread]
  const run = await unstageByName(root, held)
  if (run.ok) return { ok: true }
  const why = lastLine(run.out, 200) || 'unstage failed'
  return notSaved(`a private key it would have taken (${held.join(', ')}) could not be unstaged (${why})`)
}

/** Files that are private keys now, and were none in the last save: what that holds is shared already. */
async function becameKeys(root: string, paths: readonly string[]): Promise<string[]> {
  const save = paths.length > 0 ? (await readPosition(root))?.revision : undefined
  const became: string[] = []
  for (const path of paths)
    if (!save || !isPrivateKeyHead((await textAtRevision(root, path, save)) ?? '')) became.push(path)
  return became
}

/** What was staged of these may have been a key that a program made for a moment: they are staged as they are now. */
async function lookedAtAgain(root: string, paths: string[]): Promise<KeysHeld> {
  if (paths.length === 0) return { ok: true }
  const run = await stageByName(root, paths)
  if (run.ok) return { ok: true }
  const why = lastLine(run.out, 200) || 'stage failed'
  return notSaved(`files that may hold a private key (${paths.join(', ')}) could not be looked at again (${why})`)
}

async function lockOut(root: string, holdId: string, keys: string[], unread: string[]): Promise<void> {
  const known = heldKeysOf(root)
  writeHeldKeys(root, [...known, ...keys])
  if (unread.length > 0) setUnreadHeld(root, holdId, unread)
  await lockEssentials(root)
  addHeldBack(root, { keys: keys.filter(path => !known.includes(path)), unread })
}
