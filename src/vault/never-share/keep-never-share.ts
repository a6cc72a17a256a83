import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { asFields, textsIn } from '../../base/json-of.ts'
import { inSteps } from '../../base/pause.ts'
import { plainLine } from '../../base/plain-text.ts'
import { noteInHand, notesIn } from '../../base/process-notes.ts'
import { shellWord } from '../../base/shell-word.ts'
import { firstFew } from '../../base/texts.ts'
import { ignoreTest, locksFor } from '../rules/never-share-rules.ts'
import { IN_HAND, QUARN_DIR } from '../rules/own-folders.ts'
import { neverSharedByName } from './is-never-shared.ts'
import { filesByFolder } from './local-walk.ts'
import { DOT_IGNORE, neverShareLines, textOrEmpty, writeNeverShare } from './never-share-list.ts'
import { keepSecretsOut, keepsSecretsOut } from './nothing-preset.ts'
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

const MOVING_RULES = 'rules'

/**
 * Notes the never-share rules that an operation may take out of a project's list. What is answered ends the note once they
 * are back, or may stay gone. Where this process dies before, or finds no room on the disk, whoever comes next puts them back:
 * files would be open to the next save.
 */
export function noteMovingRules(root: string, rules: readonly string[]): (mayGo?: boolean) => void {
  if (rules.length === 0 || !existsSync(join(root, QUARN_DIR))) return () => {}
  const note = noteInHand(root, IN_HAND, MOVING_RULES, rules)
  return (mayGo = false) => (mayGo || droppedNeverShare(root, rules).length === 0 ? note.end() : note.leave())
}

/** Puts back what others took out of the never-share list who could not put it back themselves. */
export function putBackMovingRules(root: string): void {
  for (const { what, isLeft, end } of notesIn(root, IN_HAND, MOVING_RULES)) {
    if (!isLeft) continue
    const rules = textsIn(what)
    keepNeverShare(root, rules)
    if (droppedNeverShare(root, rules).length === 0) end()
  }
}

const KEPT_HOME = 'kept-home'

/**
 * Notes what these rules keep at home before others may put a list of theirs in place. What is answered keeps it there
 * afterwards, and keys and environment files that are still to be made. It must run however the work ends.
 */
export function keepingHome(root: string, rules = neverShareLines(root)): () => Promise<void> {
  const secretsStay = keepsSecretsOut(root)
  const note = existsSync(join(root, QUARN_DIR))
    ? noteInHand(root, IN_HAND, KEPT_HOME, { rules, secretsStay })
    : undefined
  return async () => {
    try {
      if (secretsStay) keepSecretsOut(root)
      await keepClosed(root, rules)
      note?.end()
    } catch (error) {
      note?.leave()
      throw error
    }
  }
}

/** Keeps at home what a process would have kept there that was killed before it could. */
export async function keepLeftHome(root: string): Promise<void> {
  for (const { what, isLeft, end } of notesIn(root, IN_HAND, KEPT_HOME)) {
    if (!isLeft) continue
    const { rules, secretsStay } = asFields(what)
    if (secretsStay === true) keepSecretsOut(root)
    await keepClosed(root, Array.isArray(rules) ? textsIn(rules) : null)
    end()
  }
}

/** Keeps it there around work that may show another version of the list here. */
export async function withAllKeptHome<Answer>(
  root: string,
  work: () => Promise<Answer> | Answer,
  rules = neverShareLines(root),
): Promise<Answer> {
  const keepHome = keepingHome(root, rules)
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
  const moving = notesIn(root, IN_HAND, MOVING_RULES).flatMap(({ what }) => textsIn(what))
  const comingBack = moving.filter(line => !line.startsWith('!'))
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
