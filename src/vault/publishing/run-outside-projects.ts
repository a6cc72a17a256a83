import { isHash } from '../../base/ids.ts'
import { childRun } from '../engine/child-run.ts'
import { runOutside, type Way } from '../engine/engine-run.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { jsonLine } from '../engine/output/kelm-rows.ts'
import { parentsOf } from '../history/save-row.ts'

const HISTORY_MS = 1_800_000

type CopyRun = {
  timeoutMs: number
  offline?: boolean
  /** The repository that the vault token is for. */
  repository?: string
}

/**
 * Runs the engine in a folder that is no project here: always as a process of its own, without the steps around the
 * runs of projects, and without its collecting what no save needs.
 */
export function copyKelm(folder: string, args: readonly string[], run: CopyRun): Promise<KelmResult> {
  return outsideProjects(folder, args, run, invocation =>
    childRun(folder, invocation, { ceilingMs: run.timeoutMs, whole: true }),
  )
}

/** The same, handing over each line as it comes; the answer keeps the last ones. */
function copyKelmLines(
  folder: string,
  args: readonly string[],
  run: CopyRun & { onLine: (line: string) => void },
): Promise<KelmResult> {
  const { timeoutMs: ceilingMs, onLine } = run
  return outsideProjects(folder, args, run, invocation => childRun(folder, invocation, { ceilingMs, onLine }))
}

/** A save as a bundle needs to know it. */
export type CopyRow = { revision: string; number: number; parents: string[] }

/** The saves that a `history` run lists, read from the vault. */
export async function copyHistoryRows(
  folder: string,
  args: readonly string[],
  repository: string,
): Promise<KelmResult & { rows: CopyRow[] }> {
  const rows: CopyRow[] = []
  const onLine = (text: string) => {
    const row = text.startsWith('{') ? rowOf(text) : undefined
    if (row) rows.push(row)
  }
  const result = await copyKelmLines(folder, args, { timeoutMs: HISTORY_MS, repository, onLine })
  return { ...result, rows }
}

function rowOf(text: string): CopyRow | undefined {
  const line = jsonLine(text)
  if (line?.tagName !== 'revisionHistoryEntry') return undefined
  const { revision, revisionNumber, parent } = line.data as Record<string, unknown>
  const number = Number(revisionNumber)
  if (!isHash(revision) || !(number > 0)) return undefined
  return { revision, number, parents: parentsOf(parent) }
}

function outsideProjects(folder: string, args: readonly string[], run: CopyRun, way: Way): Promise<KelmResult> {
  const { offline = false, repository } = run
  return runOutside(folder, ['--no-gc', ...args], { offline, repoHint: repository }, way)
}
