import type { ProjectRuntime } from '../../projects/runtime.ts'

export type PushResult = {
  ok: boolean
  out: string
  /** A sync during the push merged. */
  merged?: boolean
  /** The vault merged the push at once. */
  fastForwarded?: boolean
  /** The vault took the push and merges it later. */
  accepted?: boolean
  /** A clash waits for the person. */
  conflicted?: boolean
  unreachable?: boolean
  /** Not pushed: the sign-in that asked for it has ended. */
  waiting?: boolean
}

export async function pushWithMerge(
  root: string,
  runtime: ProjectRuntime,
  options: { reach?: Promise<boolean> } = {},
): Promise<PushResult> {
  throw new Error(`not built: ${root} ${runtime} ${options.reach}`)
}
