import type { Call } from './arguments.ts'
import type { Output } from './output/output.ts'

/** One run of `kelm`, in a process of its own or in a resident one. */
export type Run = { call: Call; folder: string; env: NodeJS.ProcessEnv; out: Output; isResident?: boolean | undefined }

export function isOnline(run: Run): boolean {
  return !run.call.flags.has('--offline')
}
