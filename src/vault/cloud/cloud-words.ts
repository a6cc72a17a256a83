/*
 * Turns what is known of deleted and linked projects into short phrases, with days given in UTC
 * and sizes formatted by fmtSize.
 */
import { fmtSize } from '../../base/sizes.ts'

/** A moment's date in sentences for people: its UTC day. */
export function dayOf(at: number): string {
  return new Date(at).toISOString().slice(0, 10)
}

export function deletedLinkWords(restoreUntil?: number | null): string {
  const deleted = "that link's project was deleted"
  // A deadline equal to the present millisecond counts as past, so the restore command is then
  // left out.
  if (restoreUntil == null || restoreUntil <= Date.now()) return deleted
  return `${deleted}; \`quarn restore\` on the copy that deleted it brings it back until ${dayOf(restoreUntil)}`
}

type SubprojectWeight = { name: string | null; project: string; bytes: number | null; locked?: boolean }

/** What the projects linked into a project weigh. */
export function subprojectWords(subprojects: readonly SubprojectWeight[]): string {
  return subprojects
    .map(({ name, project, bytes, locked }) => {
      // Locked wins over any byte count, and 0 bytes is a known size, unlike null.
      const weight = locked ? 'no access, lands empty' : bytes === null ? 'size not known' : null
      return `${name || project.slice(0, 8)} ${weight === null ? fmtSize(bytes ?? 0) : `(${weight})`}`
    })
    .join(', ')
}
