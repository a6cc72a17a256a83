import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { readRegularFile } from '../../base/files-and-folders.ts'
import { readFields, writeJsonAtomic } from '../../base/json-file.ts'
import { textOf, textsIn } from '../../base/json-of.ts'
import { inSteps } from '../../base/pause.ts'
import { shellWord } from '../../base/shell-word.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { ignoreTest, locksFor } from '../rules/never-share-rules.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { neverSharedByName } from './is-never-shared.ts'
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
  const file = agreedFile(root)
  if (!file) return
  const now = [...(neverShareLines(root) ?? []), ...rulesToComeBack(root)]
  const agreed = readAgreed(file)
  if (agreed?.join('\n') === now.join('\n')) return
  if (agreed) await keepClosed(root, agreed, now)
  writeAgreed(file, root, now)
}

/** The person changed the list where they could see what it does: from now on that holds. */
export function agreeToRules(root: string): void {
  const file = agreedFile(root)
  if (file) writeAgreed(file, root, neverShareLines(root) ?? [])
}

/** The rules that held when this computer last looked; undefined when it never did. */
export function agreedRules(root: string): string[] | undefined {
  const file = agreedFile(root)
  return file === undefined ? undefined : readAgreed(file)
}

/** It lies outside the folder, so that whatever replaces that leaves it alone. Another project in the same place has its own. */
function agreedFile(root: string): string | undefined {
  try {
    const id = readRegularFile(join(root, QUARN_DIR, 'id'))
    const name = createHash('sha256').update(id).update(resolve(root)).digest('hex').slice(0, 32)
    return join(vaultHost().userDataDir(), 'vault', 'agreed-rules', `${name}.json`)
  } catch {
    // It has no history yet.
    return undefined
  }
}

function readAgreed(file: string): string[] | undefined {
  const { rules } = readFields(file)
  return Array.isArray(rules) ? textsIn(rules) : undefined
}

function writeAgreed(file: string, root: string, rules: readonly string[]): void {
  const folder = dirname(file)
  if (!existsSync(file)) {
    mkdirSync(folder, { recursive: true })
    dropGone(folder)
  }
  writeJsonAtomic(file, { root: resolve(root), rules })
}

/** Those of copies that were deleted. A drive that is not here now may come back. */
function dropGone(folder: string): void {
  for (const name of readdirSync(folder)) {
    const root = textOf(readFields(join(folder, name)).root)
    if (root === '' || (!existsSync(root) && existsSync(dirname(root)))) rmSync(join(folder, name), { force: true })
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
