import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { readRegularFile } from '../../base/files-and-folders.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { textOfBytes } from '../../base/text-of-bytes.ts'
import { messageOf } from '../../base/texts.ts'
import { DOT, hasDot, NO_REPOSITORY } from '../engine/vault-paths.ts'
import { cleanViewRules, readViewText, type ViewRules, viewMeaning, wholeView } from '../rules/view-lines.ts'
import { compileView, inViewUnder } from '../rules/view-matcher.ts'

export type { ViewRules } from '../rules/view-lines.ts'

/** What the copy takes in, read from its view file. */
export function viewRulesOf(root: string): ViewRules {
  if (!hasDot(root)) return { ...wholeView(), ok: false, error: NO_REPOSITORY }
  const file = viewFile(root)
  try {
    return existsSync(file) ? readViewText(textOfBytes(readRegularFile(file))) : wholeView()
  } catch (error) {
    return { ...wholeView(), ok: false, error: messageOf(error).slice(0, 200) }
  }
}

/** Writes the copy's view; rules that say nothing remove the file, and the copy takes in the whole project. */
export function setViewRules(
  root: string,
  lines: string[],
): { ok: true; rules: string[] } | { ok: false; error: string } {
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  const clean = cleanViewRules(lines)
  if (!clean.ok) return clean
  try {
    if (viewMeaning(clean.cleaned).length === 0) {
      rmSync(viewFile(root), { force: true })
      return { ok: true, rules: [] }
    }
    replaceFile(viewFile(root), `${clean.cleaned.join('\n')}\n`)
    return { ok: true, rules: clean.cleaned }
  } catch (error) {
    return { ok: false, error: messageOf(error).slice(0, 200) }
  }
}

/** Whether the copy's view has this meaning now. */
export function isView(root: string, meaning: string[]): boolean {
  const view = viewRulesOf(root)
  return view.ok && viewMeaning(view.rules).join('\n') === meaning.join('\n')
}

/** The whole text of the view file; empty when there is none. */
export function viewFileText(root: string): string {
  try {
    return textOfBytes(readRegularFile(viewFile(root)))
  } catch {
    return ''
  }
}

type ViewVerdict = { ok: boolean; hasView: boolean; inView: boolean; error?: string }

/** Whether a path is in the copy's view. */
export function viewVerdict(root: string, path: string, isDir = false): ViewVerdict {
  const view = viewRulesOf(root)
  if (!view.ok) return { ok: false, hasView: false, inView: true, ...(view.error ? { error: view.error } : {}) }
  const rules = view.mode === 'whole' ? [] : compileView(view.rules)
  if (rules.length === 0) return { ok: true, hasView: false, inView: true }
  return { ok: true, hasView: true, inView: inViewUnder(rules, path, isDir) }
}

/** Tells which files the copy takes in; its view is read once, when the test is made. */
export function inViewTest(root: string): (path: string) => boolean {
  const rules = compileView(viewRulesOf(root).rules)
  return path => inViewUnder(rules, path)
}

type ViewOf = { ok: boolean; whole: boolean; rules: string[]; error?: string }

/** The lines of the copy's view file as they stand. */
export function viewOf(root: string): ViewOf {
  const { ok, mode, rules, error } = viewRulesOf(root)
  return { ok, whole: mode === 'whole', rules, error }
}

function viewFile(root: string): string {
  return join(root, DOT, 'view')
}
