import { inSteps } from '../../base/pause.ts'
import { shellWord } from '../../base/shell-word.ts'
import { ignoreTest, locksFor, rulesLackedBy } from '../rules/never-share-rules.ts'
import { neverSharedByName } from './is-never-shared.ts'
import { filesByFolder } from './local-walk.ts'
import { neverShareLines } from './never-share-list.ts'
import { rulesBesideList } from './rules-beside-list.ts'
import { rulesLastSeen } from './rules-last-seen.ts'
import { keepUnshared } from './still-unshared.ts'

/**
 * What the never-share list kept out when this computer last looked stays home until its own person shares it. Whose list lies
 * in the folder now, and how it came there, does not count: others write any name into a save, and a backup, Git, a cleaner or a
 * run that failed half way may put an older list there, or take it away.
 */
export async function heedAgreedRules(root: string): Promise<void> {
  const kept = rulesLastSeen(root)
  const now = [...(neverShareLines(root) ?? []), ...rulesBesideList(root)]
  const agreed = kept?.read()
  if (!kept || agreed?.join('\n') === now.join('\n')) return
  if (agreed) await keepClosed(root, agreed, now)
  kept.write(now)
}

/** The person changed the list where they could see what it does: from now on that holds. */
export function agreeToRules(root: string): void {
  rulesLastSeen(root)?.write([...(neverShareLines(root) ?? []), ...rulesBesideList(root)])
}

/** The rules that held when this computer last looked; undefined when it never did. */
export function agreedRules(root: string): string[] | undefined {
  return rulesLastSeen(root)?.read()
}

/** What lies here that these rules kept out and the ones now let through; a folder ends with a slash. */
export async function letThrough(root: string, before: readonly string[], now: readonly string[]): Promise<string[]> {
  const isOpened =
    rulesLackedBy(now, before).some(rule => !rule.startsWith('!')) ||
    rulesLackedBy(before, now).some(rule => rule.startsWith('!'))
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
    `[never-share] ${root}: the never-share list lets ${first}${more} through now; yours stays out of saves until you save it by name: \`quarn commit ${shellWord(first)}\``,
  )
}
