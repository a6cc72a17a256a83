import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { textsIn } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { noteInHand, notesIn } from '../../base/process-notes.ts'
import { firstFew } from '../../base/texts.ts'
import { rulesLackedBy } from '../rules/never-share-rules.ts'
import { IN_HAND, QUARN_DIR } from '../rules/own-folders.ts'
import { heedAgreedRules } from './agreed-rules.ts'
import { DOT_IGNORE, neverShareLines, textOrEmpty, writeNeverShare } from './never-share-list.ts'
import { keepSecretsOut, keepsSecretsOut } from './nothing-preset.ts'
import { MOVING_RULES } from './rules-to-come-back.ts'

/**
 * Puts back the rules that `.quarnignore` held before an operation rewound it, and answers them. Lines that bring
 * files back ("!") stay gone.
 */
export function keepNeverShare(root: string, before: readonly string[] | null): string[] {
  const missing = droppedNeverShare(root, before)
  if (missing.length === 0) return []
  try {
    addNeverShare(root, missing)
    return missing
  } catch (error) {
    // A copy that went with its drive has them noted, and gets them once it is back.
    if (existsSync(root))
      console.error(
        `ALARM [never-share] the rules a rewind took from ${root} could not be written back (${missing.join(', ')}): ${(error as Error).message}`,
      )
    return []
  }
}

/** Puts rules behind those that stand there. */
export function addNeverShare(root: string, rules: readonly string[]): void {
  const text = textOrEmpty(join(root, DOT_IGNORE))
  writeNeverShare(root, `${text}${/[^\n]$/.test(text) ? '\n' : ''}${rules.join('\n')}\n`)
}

/** The rules held before that `.quarnignore` lacks now; nothing is written. */
export function droppedNeverShare(root: string, before: readonly string[] | null): string[] {
  const gone = rulesLackedBy(neverShareLines(root) ?? [], before ?? [])
  return [...new Set(gone)].filter(line => !line.startsWith('!'))
}

/** The answer of work that may take rules off the list, with those that it took. */
export async function tellingDropped<Answer extends object>(
  root: string,
  work: () => Promise<Answer>,
): Promise<Answer & { droppedNeverShare?: string[] }> {
  const before = neverShareLines(root)
  const answer = await work()
  const dropped = droppedNeverShare(root, before)
  return dropped.length > 0 ? { ...answer, droppedNeverShare: dropped } : answer
}

/** Tells of rules that others took away. What they kept out here stays out. */
export function goneRulesWords(rules: readonly string[] = []): string | undefined {
  return rules.length > 0 ? `saves take new files like these from now on: ${firstFew(rules.map(plainLine))}` : undefined
}

/** Tells of the rules that came since: whoever makes new files like that would believe them to be saved. */
export function newRulesWords(root: string, before: readonly string[] | null): string | undefined {
  const now = before ? (neverShareLines(root) ?? []) : []
  const rules = rulesLackedBy(before ?? [], now).filter(line => !line.startsWith('!'))
  return rules.length > 0 ? `no save takes new files like these any more: ${firstFew(rules.map(plainLine))}` : undefined
}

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

const SECRETS = 'secrets'

/**
 * Before others may put a list of theirs in place. What is answered keeps at home afterwards what this one did, and keys and
 * environment files that are still to be made. It must run however the work ends.
 */
export function keepingHome(root: string): () => Promise<void> {
  const note =
    keepsSecretsOut(root) && existsSync(join(root, QUARN_DIR)) ? noteInHand(root, IN_HAND, SECRETS, true) : null
  return async () => {
    try {
      if (note) keepSecretsOut(root)
      await heedAgreedRules(root)
      note?.end()
    } catch (error) {
      note?.leave()
      throw error
    }
  }
}

/** Keeps at home what a process would have kept there that was killed before it could. */
export function keepLeftHome(root: string): void {
  for (const { isLeft, end } of notesIn(root, IN_HAND, SECRETS)) {
    if (!isLeft) continue
    keepSecretsOut(root)
    end()
  }
}

/** Keeps it there around work that may show another version of the list here. */
export async function withAllKeptHome<Answer>(root: string, work: () => Promise<Answer> | Answer): Promise<Answer> {
  const keepHome = keepingHome(root)
  try {
    return await work()
  } finally {
    await keepHome()
  }
}
