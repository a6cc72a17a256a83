import { fmtSize } from '../../base/sizes.ts'
import { downloadVerdict } from './download-verdict.ts'

/** A refusal of something that downloads; when the download is what was refused, with its weight and what stands against it. */
export type DownloadRefused = {
  ok: false
  error: string
  code?: string
  bytes?: number
  limit?: number | null
  free?: number | null
}

/** The refusal of a download of a known size, when it may not start; `yes` lifts the limit, never the disk. */
export function downloadRefusal(bytes: number, free: number | null, yes?: boolean): DownloadRefused | undefined {
  const verdict = downloadVerdict(bytes, free, yes)
  if (verdict.go) return undefined
  const { go: _, ...refusal } = verdict
  return { ok: false, ...refusal }
}

type SubprojectWeight = { name: string | null; project: string; bytes: number | null; locked?: boolean }

/** What the projects linked into a project weigh. */
export function subprojectWords(subprojects: readonly SubprojectWeight[]): string {
  return subprojects
    .map(({ name, project, bytes, locked }) => {
      const weight = locked ? 'no access, lands empty' : bytes === null ? 'size not known' : null
      return `${name || project.slice(0, 8)} ${weight === null ? fmtSize(bytes ?? 0) : `(${weight})`}`
    })
    .join(', ')
}
