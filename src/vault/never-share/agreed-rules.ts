import { join } from 'node:path'
import { readRegularFile } from '../../base/files-and-folders.ts'
import { inSteps } from '../../base/pause.ts'
import { shellWord } from '../../base/shell-word.ts'
import { isInFolder } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { ignoreTest, locksFor } from '../rules/never-share-rules.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { neverSharedByName } from './is-never-shared.ts'
import { type KeptOutside, keptOutside } from './kept-outside.ts'
import { filesByFolder } from './local-walk.ts'
import { neverShareLines } from './never-share-list.ts'
import { rulesToComeBack } from './rules-to-come-back.ts'
import { keepUnshared } from './still-unshared.ts'

/**
 * What the never-share list kept out when this computer last looked stays home until its own person shares it. Whose list lies
 * in the folder now, and how it came there, does not count: others write any name into a save, and a backup, Git, a cleaner or a
 * run that failed half way may put an older list there, or take it away.
 */
export async function heedAgreedRules(root: string): Promise<void> {
  const kept = rulesOutside(root)
  const now = [...(neverShareLines(root) ?? []), ...rulesToComeBack(root)]
  const agreed = kept?.read()
  if (!kept || agreed?.join('\n') === now.join('\n')) return
  if (agreed) await keepClosed(root, agreed, now)
  kept.write(now)
}

/** The person changed the list where they could see what it does: from now on that holds. */
export function agreeToRules(root: string): void {
  rulesOutside(root)?.write(neverShareLines(root) ?? [])
}

/** The rules that held when this computer last looked; undefined when it never did. */
export function agreedRules(root: string): string[] | undefined {
  return rulesOutside(root)?.read()
}

/** Another project in the same place has its own. Copies that this program makes for a moment need none. */
function rulesOutside(root: string): KeptOutside | undefined {
  if (isInFolder(root, vaultHost().userDataDir())) return undefined
  try {
    return keptOutside(root, 'rules', readRegularFile(join(root, QUARN_DIR, 'id')))
  } catch {
    // It has no history yet.
    return undefined
  }
}

/** What lies here that these rules kept out and the ones now let through; a folder ends with a slash. */
export async function letThrough(root: string, before: readonly string[], now: readonly string[]): Promise<string[]> {
  const isOpened =
    before.some(rule => !rule.startsWith('!') && !now.includes(rule)) ||
    now.some(rule => rule.startsWith('!') && !before.includes(rule))
  if (!isOpened) return []
  const keptOut = ignoreTest(before, { locked: locksFor(before) })
  const keepsOut = neverSharedByName(root, now)
  const opened: string[] = []
  const skip = (path: string, isFolder: boolean) => {
    if (keepsOut(path, isFolder)) return true
    if (keptOut(path, isFolder)) opened.push(isFolder ? `${path}/` : path)
    return keptOut(path, isFolder)
  }
  await inSteps(filesByFolder(root, '', skip), () => {})
  return opened
}

async function keepClosed(root: string, before: readonly string[], now: readonly string[]): Promise<void> {
  const opened = await letThrough(root, before, now)
  const [first] = opened
  if (first === undefined) return
  keepUnshared(root, opened)
  const more = opened.length > 1 ? ` and ${opened.length - 1} more` : ''
  console.warn(
    `[never-share] ${root}: the never-share list lets ${first}${more} through now; yours stays out of saves until you save it by name: quarn commit ${shellWord(first)}`,
  )
}
