import type { KelmResult } from './kelm-result.ts'
import { kelmStream, type StreamOptions } from './kelm-stream.ts'
import { bringBackEnv } from './let-erased-back.ts'
import { tellTransferLine, transferLinesHeard } from './live-transfers.ts'
import { TRANSFER_IDLE_MS } from './time-limits.ts'
import { verbOf } from './verbs.ts'

const PROGRESS = '[Debug] '

type TransferOptions = Pick<StreamOptions, 'onLine' | 'signal' | 'env' | 'ring' | 'scopeTo'>

/** A push, sync or clone: online, with the engine's progress lines, stopped once it falls silent. */
export function kelmTransfer(
  root: string,
  args: readonly string[],
  options: TransferOptions = {},
): Promise<KelmResult> {
  const { verb } = verbOf(args)
  return kelmStream(root, ['--debug', ...args], {
    ...options,
    idleMs: TRANSFER_IDLE_MS,
    env: { ...options.env, ...bringBackEnv(root) },
    onLine(line) {
      if (line.startsWith(PROGRESS) && transferLinesHeard())
        tellTransferLine({ path: root, verb, line: line.slice(PROGRESS.length).trim() })
      options.onLine?.(line)
    },
  })
}
