import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonOr, writeJsonAtomic } from '../../base/json-file.ts'
import { textsIn } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { firstFew } from '../../base/texts.ts'
import { DOT } from '../engine/vault-paths.ts'
import { readPosition } from './position.ts'
import { versionDiffQuiet } from './version-diff.ts'

/** Hidden names in which no program finds what to do. Any other may hold a command, such as an AI agent's hook. */
const HARMLESS =
  /^\.(?:.*ignore|git(?:attributes|keep)|keep|editorconfig|DS_Store|nojekyll|obsidian|velloran(?:\.json)?)$/i
/** What AI agents obey under names that are not hidden. */
const IN_SIGHT = /^(?:(?:agents|claude|gemini|qwen)(?:\.\w+)?\.md|(?:mcp|mcporter|opencode|openclaw\.config)\.jsonc?)$/i
/** Programs in a folder that is harmless otherwise: they run once somebody opens it. */
const PLUGIN = /(?:^|\/)\.obsidian\/plugins\//i
const NAMED_MOST = 10

export function isObeyed(path: string): boolean {
  const names = path.split('/')
  const isHidden = names.some(name => name.startsWith('.') && !HARMLESS.test(name))
  return isHidden || PLUGIN.test(path) || IN_SIGHT.test(names.at(-1)!)
}

/** The save before a run that may bring others' changes. */
export async function saveBefore(root: string): Promise<string | undefined> {
  return (await readPosition(root))?.revision
}

/**
 * After it: notes which files that AI agents and other programs obey it changed, until the person is told. They are told of
 * their own from another computer, too: whoever makes a save writes any name into it.
 */
export async function noteObeyed(root: string, before: string | undefined): Promise<void> {
  const now = (await readPosition(root))?.revision
  if (!before || !now || before === now) return
  const diff = await versionDiffQuiet(root, before, now)
  if (diff.ok)
    noteObeyedFiles(
      root,
      diff.files.map(({ path }) => path),
    )
}

/** Notes which of some changed files those are. */
export function noteObeyedFiles(root: string, files: readonly string[]): void {
  const changed = files.filter(isObeyed)
  if (changed.length > 0) writeJsonAtomic(fileOf(root), [...new Set([...noted(root), ...changed])])
}

/** Tells of them, once. */
export function takeObeyedWords(root: string): string | undefined {
  const paths = noted(root)
  if (paths.length === 0) return undefined
  rmSync(fileOf(root), { force: true })
  return `what AI agents or other programs obey here has changed, and may run commands: ${firstFew(paths.map(plainLine), NAMED_MOST)}`
}

function noted(root: string): string[] {
  return textsIn(readJsonOr<unknown>(fileOf(root), []))
}

function fileOf(root: string): string {
  return join(root, DOT, 'velloran-obeyed-files')
}
