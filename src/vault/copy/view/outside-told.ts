import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { readFields } from '../../../base/json-file.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { statAt } from '../../../base/stat-at.ts'
import { DOT } from '../../engine/vault-paths.ts'
import { readPosition } from '../../history/position.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import { neverShareLines } from '../../never-share/never-share-list.ts'
import { compileView } from '../../rules/view-matcher.ts'
import { unsavedOutside } from './unsaved-outside.ts'
import { walkEntering } from './walk-entering.ts'

/**
 * What lies out of the copy's view and exists nowhere else, for those who ask again and again: the engine compares all
 * files there, so its answer is kept until one of them, the save or the rules change. Empty when it can't be told.
 */
export async function outsideTold(root: string): Promise<string[]> {
  const view = viewRulesOf(root)
  if (!view.ok || view.mode === 'whole') return []
  const { files, ...others } = await walkEntering(root, { from: compileView(view.rules), to: [] })
  if (files.length + others.copies.length + others.unheld.length === 0) return []
  const save = (await readPosition(root))?.revision
  const about = [save, view.rules, neverShareLines(root), others, files.map(file => [file, stampOf(join(root, file))])]
  const state = createHash('sha256').update(JSON.stringify(about)).digest('hex')
  const record = join(root, DOT, 'velloran-outside')
  const kept = readFields(record)
  if (kept.state === state && Array.isArray(kept.unsaved)) return kept.unsaved.map(String)
  const outside = await unsavedOutside(root)
  if (!outside.ok) return []
  try {
    replaceFile(record, JSON.stringify({ state, unsaved: outside.unsaved }), { flush: false })
  } catch {
    // It is told all the same, and worked out again next time.
  }
  return outside.unsaved
}

/** The system sets the last of these at every change, also where a program sets the time of the file itself. */
function stampOf(file: string): number[] {
  const found = statAt(file)
  return found ? [found.size, found.mtimeMs, found.ctimeMs] : []
}
