import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { inSteps } from '../../base/pause.ts'
import { plainLine } from '../../base/plain-text.ts'
import { shellWord } from '../../base/shell-word.ts'
import { firstFew } from '../../base/texts.ts'
import { ignoreTest, locksFor } from '../rules/never-share-rules.ts'
import { QUARN_DIR } from '../rules/own-folders.ts'
import { neverSharedByName } from './is-never-shared.ts'
import { filesByFolder } from './local-walk.ts'
import { DOT_IGNORE, neverShareLines, textOrEmpty, writeNeverShare } from './never-share-list.ts'
import { keepSecretsOut, keepsSecretsOut } from './nothing-preset.ts'
import { processLists, setProcessList } from './process-lists.ts'
import { keepUnshared } from './still-unshared.ts'

/**
 * Puts back the rules that `.quarnignore` held before an operation rewound it, and answers them. Lines that bring
 * files back ("!") stay gone.
 */
export function keepNeverShare(root: string, before: readonly string[] | null): string[] {
  const missing = droppedNeverShare(root, before)
  if (missing.length === 0) return []
  try {
    const text = textOrEmpty(join(root, DOT_IGNORE))
    writeNeverShare(root, `${text}${/[^\n]$/.test(text) ? '\n' : ''}${missing.join('\n')}\n`)
    return missing
  } catch (error) {
    console.error(
      `ALARM [never-share] the rules a rewind took from ${root} could not be written back (${missing.join(', ')}): ${(error as Error).message}`,
    )
    return []
  }
}

/** The rules held before that `.quarnignore` lacks now; nothing is written. */
export function droppedNeverShare(root: string, before: readonly string[] | null): string[] {
  const now = new Set(neverShareLines(root))
  return [...new Set(before)].filter(line => !line.startsWith('!') && !now.has(line))
}

/** Tells of rules that others took away. What they kept out here stays out. */
export function goneRulesWords(rules: readonly string[] = []): string | undefined {
  return rules.length > 0 ? `saves take new files like these from now on: ${firstFew(rules.map(plainLine))}` : undefined
}

/** Tells of the rules that came since: whoever makes new files like that would believe them to be saved. */
export function newRulesWords(root: string, before: readonly string[] | null): string | undefined {
  const rules = neverShareLines(root)?.filter(line => !line.startsWith('!') && before?.includes(line) === false) ?? []
  return rules.length > 0 ? `no save takes new files like these any more: ${firstFew(rules.map(plainLine))}` : undefined
}

/**
 * Notes the never-share rules that an operation may take out of a project's list, until it has put them back; answers
 * what ends the note. A process that dies in between would leave files open to the next save.
 */
export function noteMovingRules(root: string, rules: readonly string[]): () => void {
  const id = `${process.pid}-${randomBytes(6).toString('hex')}`
  const note = (texts: readonly string[]) => {
    if (existsSync(join(root, QUARN_DIR))) setProcessList(root, 'velloran-moving-rules', id, texts)
  }
  note(rules)
  return () => note([])
}

/** Puts back what operations whose process died took out of the never-share list. */
export function putBackMovingRules(root: string): void {
  processLists(root, 'velloran-moving-rules', rules => {
    keepNeverShare(root, rules)
    return droppedNeverShare(root, rules).length === 0
  })
}

/**
 * Notes what these rules keep at home before others may put a list of theirs in place. What is answered keeps it there
 * afterwards, and keys and environment files that are still to be made.
 */
export function keepingHome(root: string, rules = neverShareLines(root)): () => Promise<void> {
  const secretsStay = keepsSecretsOut(root)
  return async () => {
    if (secretsStay) keepSecretsOut(root)
    await keepClosed(root, rules)
  }
}

/** The same around work that may show another version of the list here. */
export async function withAllKeptHome<Answer>(root: string, work: () => Promise<Answer>): Promise<Answer> {
  const keepHome = keepingHome(root)
  try {
    return await work()
  } finally {
    await keepHome()
  }
}

/**
 * What the never-share list lets through by now, and the one before did not, stays home until its own person shares it.
 * Whose list it is does not count: whoever makes a save writes any name into it.
 */
export async function keepClosed(root: string, before: readonly string[] | null): Promise<void> {
  const opened = before ? await holdOpened(root, before) : []
  if (opened.length === 0) return
  const [first] = opened
  const more = opened.length > 1 ? ` and ${opened.length - 1} more` : ''
  console.warn(
    `[never-share] ${root}: saves that came let ${first}${more} through the never-share list; yours stays out of saves until you save it by name: quarn commit ${shellWord(first!)}`,
  )
}

/** Holds what the list kept out with these rules and lets through now. Answers what is held since. */
async function holdOpened(root: string, before: readonly string[]): Promise<string[]> {
  // What an operation is about to put back opens nothing.
  const comingBack = processLists(root, 'velloran-moving-rules').filter(line => !line.startsWith('!'))
  const now = [...(neverShareLines(root) ?? []), ...comingBack]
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
  if (opened.length > 0) keepUnshared(root, opened)
  return opened
}
