import { firstFew } from '../../../base/texts.ts'

/** What the vault says of files that it took out of every save. Absent numbers count as none. */
export type ObliterateReport = {
  run?: string
  /** The stored pieces removed. */
  found?: { hash: string; context: string }[]
  /** Pieces that were pushed again meanwhile; they stay in the saves that name them. */
  revived?: number
  stayedFiles?: string[]
  stayedSaves?: string[]
  /** False when copies at the edge of the cloud were left. */
  purged?: boolean
  /** The vault has no purge set up. */
  noPurger?: boolean
  /** Other projects of the team that still hold some of the content. */
  inOtherProjects?: number
  /** Packs holding it that another project of the team still reads. */
  lentCount?: number
  /** What the vault did not finish. */
  incomplete?: string
  incompleteCode?: string
  dying?: number
  rewritten?: number
  deleted?: unknown[]
}

export type ObliterateTold = {
  stayed?: number
  stayedFiles?: string[]
  stayedPieces?: number
  stayedSaves?: string[]
  unpurged?: true
  warning?: string
}

/** What the person who erased these files must hear of a report, and whether a missing purge is all of it. */
export function obliterateTold(
  report?: ObliterateReport | null,
  erased: readonly string[] = [],
): { told: ObliterateTold; noPurgerOnly: boolean } {
  if (!report) return { told: {}, noPurgerOnly: false }
  const { revived, stayedFiles = [], stayedSaves = [], purged, noPurger } = report
  const warnings = warningsOf(report, erased)
  const told: ObliterateTold = {}
  if (revived) {
    told.stayedPieces = revived
    if (stayedFiles.length > 0) Object.assign(told, { stayed: stayedFiles.length, stayedFiles })
    if (stayedSaves.length > 0) told.stayedSaves = stayedSaves
  }
  if (purged === false) told.unpurged = true
  if (warnings.length > 0) told.warning = warnings.join('; ')
  return { told, noPurgerOnly: purged === false && noPurger === true && warnings.length === 1 }
}

function warningsOf(report: ObliterateReport, erased: readonly string[]): string[] {
  const { inOtherProjects, revived, purged, noPurger, incomplete, lentCount, stayedFiles = [] } = report
  const warnings: string[] = []
  if (inOtherProjects)
    warnings.push(
      'another project of the team still holds some of this content, so its bytes stay there: obliterate it in that project too to remove it from the team',
    )
  if (revived && erased.length > 0 && stayedFiles.some(path => !erased.includes(path)))
    warnings.push(sharedTextWords(report))
  else if (revived)
    warnings.push(
      `some of its content was pushed again while it ran and stays in the saves that name it${stayedWhere(report)}: remove it there and obliterate again`,
    )
  if (purged === false)
    warnings.push(
      noPurger
        ? 'its edge copies were not purged: the vault has no purge set up; tell support'
        : 'its edge copies were not purged: obliterate again',
    )
  if (incomplete) warnings.push(`the vault did not finish: ${incomplete}`)
  if (lentCount)
    warnings.push(
      `${lentCount} pack(s) holding it are still read by another project of the team, so its bytes stay there until that project's tidy`,
    )
  return warnings
}

export function sharedTextWords(report?: ObliterateReport): string {
  return `another file has the same text, so earlier saves keep it${stayedWhere(report)}: obliterate that file too`
}

/** Names where content stayed that was pushed again, in parentheses. */
export function stayedWhere({ stayedFiles = [], stayedSaves = [] }: ObliterateReport = {}): string {
  const parts = [
    listed('file', stayedFiles, 5),
    listed(
      'save',
      stayedSaves.map(save => save.slice(0, 12)),
      3,
    ),
  ].filter(part => part !== '')
  return parts.length > 0 ? ` (${parts.join('; ')})` : ''
}

function listed(what: string, names: string[], most: number): string {
  return names.length === 0 ? '' : `${what}${names.length === 1 ? '' : 's'} ${firstFew(names, most)}`
}

/** Whether the vault did nothing at all. */
export function obliterateNothingDone({ incomplete, dying, rewritten, deleted }: ObliterateReport = {}): boolean {
  return Boolean(incomplete) && !dying && !rewritten && !deleted?.length
}
