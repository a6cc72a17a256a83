import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { pause } from '../../../../base/pause.ts'
import { lastLine } from '../../../../base/texts.ts'
import { addedInStatus, asPrinted, changedInStatus, isStagedEntry, stagedSection } from '../../../engine/copy-status.ts'
import { kelmStream } from '../../../engine/kelm.ts'
import { detailSaid } from '../../../engine/older-saves.ts'
import { stageByName, unstageByName } from '../../../engine/stage.ts'
import { readPosition } from '../../../history/position.ts'
import { unsavedHere } from '../../../history/project-status.ts'
import { neverSharedByName } from '../../../never-share/is-never-shared.ts'
import { filesByFolder, walkFiles } from '../../../never-share/local-walk.ts'
import { lockEssentials } from '../../../never-share/lock-block.ts'
import { holdsSecretsAt } from '../../../never-share/nothing-preset.ts'
import {
  beginsAsKeyAt,
  CONTENT_KEY_NAME,
  heldKeysOf,
  isPrivateKeyHead,
  keyHeadAt,
  secretWords,
  setUnreadHeld,
  writeHeldKeys,
} from '../../../never-share/private-keys.ts'
import { QUARN_DIR } from '../../../rules/own-folders.ts'
import { textAtRevision } from '../../files/file-at.ts'
import { notSaved } from './commit-refusal.ts'

const STATUS_MS = 1_800_000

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

/**
 * The engine prints a name on one line and in plain letters, and another file may be called just that: the names
 * themselves come from the folder.
 */
async function exactNames(root: string, { staged, odd, folders }: KeyNames): Promise<string[] | undefined> {
  const strangers = folders.filter(folder => !existsSync(join(root, folder)))
  if (staged.length + odd.length + strangers.length === 0) return []
  const printed = new Set([...staged, ...odd])
  const unsaved = await unsavedHere(root)
  return unsaved?.flatMap(({ rel, change, from }) => {
    const name = asPrinted(rel)
    const isNew = change === 'A' || from !== undefined
    const isStaged = printed.has(name) || strangers.some(folder => name.startsWith(`${folder}/`))
    return isNew && isStaged && (CONTENT_KEY_NAME.test(name) || beginsAsKeyAt(root, rel) === 'key') ? [rel] : []
  })
}

type KeyNames = {
  /** Staged for this save, and named as a key or beginning as one. */
  staged: string[]
  /** Changed files staged for it that begin as a private key. */
  changed: string[]
  /** Staged for it under a name that the folder hasn't. */
  odd: string[]
  /** New folders staged for it. */
  folders: string[]
  /** Listed further down. A file's name may hold lines of its own, also one that seems to end the list of what is staged. */
  further: string[]
}

/** Files that begin as no key, by project. */
const lookedAt = new Map<string, Set<string>>()

/**
 * Looks at a folder's files while the engine stages them for their first save, which takes it longer than this: a large folder
 * is saved no later for it.
 */
export async function lookingForKeys<Answer>(root: string, stage: () => Promise<Answer>): Promise<Answer> {
  if (holdsSecretsAt(root)) return stage()
  const look = async () => {
    const seen = new Set<string>()
    for (const files of filesByFolder(root, '', neverSharedByName(root))) {
      await pause()
      for (const path of files) if (beginsAsKeyAt(root, path) === 'not') seen.add(path)
    }
    lookedAt.set(resolve(root), seen)
  }
  const [staged] = await Promise.all([stage(), look()])
  return staged
}

/** Every new file whose name is that of a key or that begins as one, also inside new folders. */
async function stagedKeyNames(root: string): Promise<({ ok: true } & KeyNames) | { ok: false; out: string }> {
  const names = { staged: new Set<string>(), further: new Set<string>() }
  const changed = new Set<string>()
  const odd: string[] = []
  const seen = lookedAt.get(resolve(root))
  lookedAt.delete(resolve(root))
  const look = (path: string, keys: Set<string>) => {
    if (seen?.has(path)) return
    const head = beginsAsKeyAt(root, path)
    if (head === 'key') keys.add(path)
    else if (head === 'gone') odd.push(path)
  }
  const folders: { path: string; list: Set<string> }[] = []
  const isStaged = stagedSection()
  let begun = false
  let newFile: string | undefined
  const line = (text: string) => {
    const list = isStaged(text) ? names.staged : names.further
    begun ||= list === names.staged
    if (!begun) return
    const added = addedInStatus(text)
    if (added?.folder) folders.push({ path: added.path, list })
    // What is no entry is the rest of the name before.
    if (added) newFile = added.folder ? undefined : added.path
    else newFile = newFile === undefined || isStagedEntry(text) ? undefined : `${newFile}\n${text}`
    const edited = newFile === undefined ? changedInStatus(text) : undefined
    if (newFile !== undefined && CONTENT_KEY_NAME.test(newFile)) list.add(newFile)
    else if (list === names.staged && newFile !== undefined) look(newFile, list)
    else if (list === names.staged && edited !== undefined) look(edited, changed)
  }
  const run = await kelmStream(root, ['status'], {
    offline: true,
    ceilingMs: STATUS_MS,
    viaResident: true,
    onLine: line,
  })
  if (!run.ok) return { ok: false, out: run.out }
  const skip = folders.length > 0 ? neverSharedByName(root) : () => true
  for (const folder of folders)
    for (const path of walkFiles(root, folder.path, skip)) {
      if (CONTENT_KEY_NAME.test(path) || beginsAsKeyAt(root, path) === 'key') folder.list.add(path)
    }
  const stagedFolders = folders.flatMap(folder => (folder.list === names.staged ? [folder.path] : []))
  return {
    ok: true,
    staged: [...names.staged],
    changed: [...changed],
    odd,
    folders: stagedFolders,
    further: [...names.further],
  }
}

/** What the running save of a project held out: private keys, and files that could not be read to tell. */
type HeldBack = { keys: string[]; unread: string[] }

const keysHeldBack = new Map<string, HeldBack>()

export function heldBackOf(root: string): HeldBack | undefined {
  return keysHeldBack.get(resolve(root))
}

function addHeldBack(root: string, held: HeldBack): void {
  const before = heldBackOf(root)
  keysHeldBack.set(resolve(root), {
    keys: [...new Set([...(before?.keys ?? []), ...held.keys])],
    unread: [...new Set([...(before?.unread ?? []), ...held.unread])],
  })
}

/** A version cycle begins: what the save before held out is told no more. */
export function forgetHeldBack(root: string): void {
  keysHeldBack.delete(resolve(root))
}

export function heldBackWords(held: HeldBack | undefined): string | undefined {
  const words = [
    ...[...new Set(held?.keys.map(secretWords))].map(
      what => `never shared, ${what}: ${held!.keys.filter(path => secretWords(path) === what).join(', ')}`,
    ),
    ...(held?.unread.length
      ? [
          `held out of this save, its first bytes could not be read to tell whether it is a private key (read again at the next save): ${held.unread.join(', ')}`,
        ]
      : []),
  ]
  return words.length > 0 ? words.join('; ') : undefined
}
