import { whenFree } from '../store/database.ts'
import { type ContentRules, inView } from './content-rules.ts'
import type { Copy } from './copy.ts'
import { filledLinks, listOf } from './links.ts'
import { keepScan, scanFilled, type Unheld } from './scan.ts'

/** What the person wrote into folders that other projects fill: no save of this one takes it. */
export function linkedEdits(copy: Copy, rules: ContentRules): Unheld[] {
  return Object.entries(filledLinks(copy)).flatMap(([folder, filled]): Unheld[] => {
    if (filled.save === undefined || !inView(rules, folder)) return []
    const found = scanFilled(copy, rules, folder, listOf(copy, filled))
    whenFree(copy.store, () => keepScan(copy, found))
    const edited = found.changes.filter(({ after }) => after !== undefined)
    return [...edited.map(({ path }) => ({ path, why: 'filled' as const })), ...found.unheld]
  })
}
