import { saveAt } from '../../history/save-at.ts'
import { makerOf } from '../../history/save-maker.ts'
import type { LabelledSides } from './clash-labels.ts'

/** One of several people's settlings of the same clash. */
type SettledSide = { by: string; choice: string; save: string }

export type SettledTwice = { standing: SettledSide; others: SettledSide[] }

/** Whether two people settled the same clash, each their own way, so that their settlings clash now. */
export async function settledTwiceOf(
  root: string,
  path: string,
  { kept, versions }: LabelledSides,
): Promise<SettledTwice | null> {
  const standing = await settledSide(root, path, kept)
  if (!standing) return null
  const others = await Promise.all(versions.map(version => settledSide(root, path, version)))
  const found = others.filter(side => side !== null)
  return found.length > 0 ? { standing, others: found } : null
}

/** Who settled it, which need not be who wrote the version that they kept. */
async function settledSide(root: string, path: string, { save }: { save: string }): Promise<SettledSide | null> {
  const row = await saveAt(root, save, { localOnly: true })
  const choice = row ? settlingWords(row.message.trim(), path) : null
  return choice ? { by: (await makerOf(root, save)).by, choice, save } : null
}

/** What a settling's save message says was kept. */
function settlingWords(message: string, path: string): string | null {
  const own = `settled ${path}: `
  if (message.startsWith(own)) return message.slice(own.length) || null
  return /^settled \d+ files: (.+)$/s.exec(message)?.[1] ?? null
}
