import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { pause } from '../../../../base/pause.ts'
import { addedInStatus, asPrinted, changedInStatus, isStagedEntry, stagedSection } from '../../../engine/copy-status.ts'
import { kelmStream } from '../../../engine/kelm.ts'
import { unsavedHere } from '../../../history/project-status.ts'
import { neverSharedByName } from '../../../never-share/is-never-shared.ts'
import { filesByFolder, walkFiles } from '../../../never-share/local-walk.ts'
import { holdsSecretsAt } from '../../../never-share/nothing-preset.ts'
import { beginsAsKeyAt, CONTENT_KEY_NAME } from '../../../never-share/private-keys.ts'

/** Every new file whose name is that of a key or that begins as one, also inside new folders. */
export async function stagedKeyNames(root: string): Promise<({ ok: true } & KeyNames) | { ok: false; out: string }> {
  const [staged, further, changed] = [new Set<string>(), new Set<string>(), new Set<string>()]
  const odd: string[] = []
  const folders: { path: string; isStaged: boolean }[] = []
  const seen = lookedAt.get(resolve(root))
  lookedAt.delete(resolve(root))
  const look = (path: string, keys: Set<string>) => {
    if (seen?.has(path)) return
    const head = beginsAsKeyAt(root, path)
    if (head === 'key') keys.add(path)
    else if (head === 'gone') odd.push(path)
  }
  const onLine = statusReader({
    file(path, isStaged) {
      if (CONTENT_KEY_NAME.test(path)) (isStaged ? staged : further).add(path)
      else if (isStaged) look(path, staged)
    },
    folder: (path, isStaged) => void folders.push({ path, isStaged }),
    changed: path => look(path, changed),
  })
  const run = await kelmStream(root, ['status'], { offline: true, ceilingMs: STATUS_MS, viaResident: true, onLine })
  if (!run.ok) return { ok: false, out: run.out }
  const skip = folders.length > 0 ? neverSharedByName(root) : () => true
  for (const { path: folder, isStaged } of folders)
    for (const path of walkFiles(root, folder, skip))
      if (CONTENT_KEY_NAME.test(path) || beginsAsKeyAt(root, path) === 'key') (isStaged ? staged : further).add(path)
  return {
    ok: true,
    staged: [...staged],
    changed: [...changed],
    odd,
    folders: folders.flatMap(({ path, isStaged }) => (isStaged ? [path] : [])),
    further: [...further],
  }
}

type StatusHeard = {
  /** A new file. */
  file(path: string, isStaged: boolean): void
  /** A new folder. */
  folder(path: string, isStaged: boolean): void
  /** A changed file that is staged. */
  changed(path: string): void
}

/** Reads the engine's status line by line, from the list of what is staged on. A name may go on over several lines. */
function statusReader({ file, folder, changed }: StatusHeard): (line: string) => void {
  const isInStaged = stagedSection()
  let hasBegun = false
  let newFile: string | undefined
  return line => {
    const isStaged = isInStaged(line)
    hasBegun ||= isStaged
    if (!hasBegun) return
    const added = addedInStatus(line)
    if (added?.folder) folder(added.path, isStaged)
    // What is no entry is the rest of the name before.
    if (added) newFile = added.folder ? undefined : added.path
    else newFile = newFile === undefined || isStagedEntry(line) ? undefined : `${newFile}\n${line}`
    const edited = newFile === undefined && isStaged ? changedInStatus(line) : undefined
    if (newFile !== undefined) file(newFile, isStaged)
    else if (edited !== undefined) changed(edited)
  }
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

/**
 * The engine prints a name on one line and in plain letters, and another file may be called just that: the names
 * themselves come from the folder.
 */
export async function exactNames(root: string, { staged, odd, folders }: KeyNames): Promise<string[] | undefined> {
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

/** Files that begin as no key, by project. */
const lookedAt = new Map<string, Set<string>>()

const STATUS_MS = 1_800_000
