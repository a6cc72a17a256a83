import { kelm } from './kelm.ts'
import type { KelmResult } from './kelm-result.ts'
import { pathArg } from './path-args.ts'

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
