import { existsSync } from 'node:fs'
import { agreeToRules } from './agreed-rules.ts'
import { lockEssentials } from './lock-block.ts'
import { ignoreText, writeNeverShare } from './never-share-list.ts'
import { forgetSecretsNote } from './nothing-preset.ts'
import { suggestIgnorePreset } from './suggest-preset.ts'

/** The never-share list as the page shows it, comments included. A project without one is offered the suggestion. */
export async function ignoreRulesOf(root: string): Promise<{ ok: true; rules: string[]; exists: boolean }> {
  const text = ignoreText(root)
  if (text === null) return { ok: true, rules: [...(await suggestIgnorePreset(root)).patterns], exists: false }
  return { ok: true, rules: text.split(/\r?\n/).filter(line => line.trim() !== ''), exists: true }
}

export async function setIgnoreRules(
  root: string,
  lines: readonly unknown[],
): Promise<{ ok: true; rules: string[] } | { ok: false; error: string }> {
  if (!existsSync(root)) return { ok: false, error: 'project folder is not reachable' }
  const rules = lines.map(line => String(line).trim()).filter(line => line !== '')
  try {
    // Cut short by a full disk it would share what it kept out.
    writeNeverShare(root, `${rules.join('\n')}\n`)
    forgetSecretsNote(root)
    agreeToRules(root)
    await lockEssentials(root)
    return { ok: true, rules }
  } catch (error) {
    return { ok: false, error: (error as Error).message.slice(0, 200) }
  }
}
