import { whenFree } from '../store/database.ts'
import { type ContentRules, inView } from './content-rules.ts'
import type { Copy } from './copy.ts'
import { keepScan, scanFilled, type Unsavable } from './disk/scan.ts'
import { filledLinks, listOf } from './filled-links.ts'
import { linksNow } from './position.ts'

/** What the person wrote into folders that other projects fill: no save of this one takes it. */
export function linkedEdits(copy: Copy, rules: ContentRules): Unsavable[] {
  const filled = filledLinks(copy)
  return linksNow(copy).flatMap(({ path: folder }): Unsavable[] => {
    if (!inView(rules, folder)) return []
    const found = scanFilled(copy, rules, folder, listOf(copy, filled[folder]))
    whenFree(copy.store, () => keepScan(copy, found))
    const edited = found.changes.filter(({ after }) => after !== undefined)
    return [...edited.map(({ path }) => ({ path, why: 'filled' as const })), ...found.unsavable]
  })
}
