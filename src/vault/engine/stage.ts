import { kelm } from './kelm.ts'
import type { KelmResult } from './kelm-result.ts'
import { unsavableIn } from './output/unsavable.ts'
import { lacksPiece } from './output/why-stopped.ts'
import { pathArg } from './path-args.ts'
import { LONG_WORK_MS } from './time-limits.ts'

/** What a stage answers, and what it came to. */
export type StageRun = ReturnType<typeof stageRun>

/** Stages every change of a copy, found by reading its whole folder. */
export async function stageAll(root: string, offline = true): Promise<StageRun> {
  return stageRun(await kelm(root, ['stage', '.', '--scan'], { offline, timeoutMs: LONG_WORK_MS }))
}

export function stageRun({ ok, out }: KelmResult) {
  return {
    ok,
    out,
    nothingThere: /Invalid path/.test(out),
    lacksPiece: lacksPiece(out),
    /** How many files are staged; nothing when it did not say. */
    files: stagedFileCount(out),
    added: stagedAdditions(out),
    deleted: stagedDeletions(out),
    unsavable: unsavableIn(out),
  }
}

/** The line with which the engine ends a stage: "<N> files (<M> modified, <A> added, <D> deleted, <V> moved)". */
const SUMMARY = /(\d+) files \((\d+) modified, (\d+) added, (\d+) deleted, (\d+) moved\)/

/** How many files are staged; nothing when the output has no summary. */
export function stagedFileCount(out: string): number | undefined {
  const count = SUMMARY.exec(out)?.[1]
  return count === undefined ? undefined : Number(count)
}

function stagedAdditions(out: string): number {
  return Number(SUMMARY.exec(out)?.[3] ?? 0)
}

export function stagedDeletions(out: string): number {
  return Number(SUMMARY.exec(out)?.[4] ?? 0)
}

/** Windows takes command lines of 32,767 characters. */
const LINE_MAX = 24_000

type StageOptions = {
  offline?: boolean
  /** Nobody reads what it prints: it may print records, which an engine that runs already does. */
  unread?: boolean
}

/** Stages project paths by name, in as few runs as the command line allows; ends at the first failure. */
export function stageByName(root: string, paths: string[], options: StageOptions = {}): Promise<KelmResult> {
  return runWithPaths(root, 'stage', paths, options)
}

export function unstageByName(root: string, paths: string[], options: StageOptions = {}): Promise<KelmResult> {
  return runWithPaths(root, 'unstage', paths, options)
}

/** Leaves nothing staged. */
export function unstageAll(root: string): Promise<KelmResult> {
  return kelm(root, ['unstage', '.'], { offline: true })
}

async function runWithPaths(
  root: string,
  verb: string,
  paths: string[],
  { unread, ...options }: StageOptions,
): Promise<KelmResult> {
  const words = unread ? ['--json', verb] : [verb]
  let answer: KelmResult = { ok: true, out: '' }
  for (const some of lines([...new Set(paths)].map(pathArg))) {
    answer = await kelm(root, [...words, ...some], { offline: true, ...options })
    if (!answer.ok) break
  }
  return answer
}

function lines(args: string[]): string[][] {
  const cut: string[][] = []
  let length = Number.POSITIVE_INFINITY
  for (const arg of args) {
    length += arg.length + 3
    if (length > LINE_MAX) {
      cut.push([])
      length = arg.length + 3
    }
    cut.at(-1)!.push(arg)
  }
  return cut
}
