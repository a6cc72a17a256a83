import { randomBytes } from 'node:crypto'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { readableText } from '../../base/readable-text.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { textOfBytes } from '../../base/text-of-bytes.ts'
import { lastLine } from '../../base/texts.ts'
import { DOT, hasDot } from '../engine/vault-paths.ts'
import { writeSavedFile } from '../engine/write-saved-file.ts'
import { agreedRules } from '../never-share/agreed-rules.ts'
import { keepNeverShare } from '../never-share/keep-never-share.ts'
import { DOT_IGNORE, ignoreText, writeNeverShare } from '../never-share/never-share-list.ts'
import { keepSecretsOut, keepsSecretsOut } from '../never-share/nothing-preset.ts'
import { rulesToComeBack } from '../never-share/rules-to-come-back.ts'
import { rulesLackedBy, rulesOfText } from '../rules/never-share-rules.ts'
import { hereElseOnVault } from './here-else-on-vault.ts'
import { viewVerdict } from './view-rules-file.ts'

/** The list as it was last brought here: what differs from it was written here. */
const BROUGHT = 'velloran-never-share'

/**
 * The never-share list holds also in a copy whose view leaves it out, where no sync writes it: it is read from the save.
 * Answers why it could not be.
 */
export async function needNeverShare(root: string): Promise<string | null> {
  if (existsSync(join(root, DOT_IGNORE))) return null
  if (hasDot(root) && viewVerdict(root, DOT_IGNORE).inView) await putBackDeleted(root)
  return renewNeverShare(root, keepsSecretsOut(root))
}

/** A backup, a cleaner or Git took the list away, that the save still has. Who wants none empties it. */
async function putBackDeleted(root: string): Promise<void> {
  const agreed = agreedRules(root) ?? []
  // An operation may be about to put it back itself.
  if (agreed.length === 0 || rulesToComeBack(root).length > 0) return
  const saved = await savedList(root)
  if (!saved.ok || saved.text === null || existsSync(join(root, DOT_IGNORE))) return
  writeNeverShare(root, saved.text)
  keepNeverShare(root, agreed)
  console.warn(`[never-share] ${root}: its never-share list was gone, and is back as it was saved`)
}

/** The same after the copy has moved to another save, whose list may be another one. */
export async function renewNeverShare(root: string, secretsStay: boolean): Promise<string | null> {
  if (!hasDot(root) || viewVerdict(root, DOT_IGNORE).inView) return null
  const saved = await savedList(root)
  if (!saved.ok) return saved.error
  if (saved.text === null) return null
  const brought = join(root, DOT, BROUGHT)
  const before = new Set(rulesOfText(readableText(brought) ?? ''))
  const known = new Set(rulesOfText(saved.text))
  const own = rulesOfText(ignoreText(root) ?? '').filter(rule => !before.has(rule) && !known.has(rule))
  writeNeverShare(root, `${[saved.text.replace(/\n$/, ''), ...own].join('\n')}\n`)
  replaceFile(brought, saved.text)
  if (secretsStay) keepSecretsOut(root)
  return null
}

/** Which rules the never-share list has, and lacks, against the save that the copy stands on. */
export async function neverShareChange(root: string): Promise<{ added: string[]; removed: string[] }> {
  const saved = await savedList(root)
  const before = rulesOfText((saved.ok && saved.text) || '')
  const now = rulesOfText(ignoreText(root) ?? '')
  return { added: rulesLackedBy(before, now), removed: rulesLackedBy(now, before) }
}

/** The text is null when the save has no list. */
async function savedList(root: string): Promise<{ ok: true; text: string | null } | { ok: false; error: string }> {
  const scratch = join(root, DOT, `velloran-read-${process.pid}-${randomBytes(6).toString('hex')}`)
  try {
    const { file, out } = await hereElseOnVault(root, offline =>
      writeSavedFile(root, DOT_IGNORE, undefined, scratch, { offline }),
    )
    if (file === 'written') return { ok: true, text: textOfBytes(readFileSync(scratch)) }
    return file === 'absent' ? { ok: true, text: null } : { ok: false, error: lastLine(out, 200) }
  } finally {
    rmSync(scratch, { force: true })
  }
}
