import type { KelmResult } from './kelm-result.ts'
import type { StreamOptions } from './kelm-stream.ts'

export type TransferOptions = Pick<StreamOptions, 'onLine' | 'signal' | 'env' | 'ring' | 'scopeTo'>

/** A push, sync or clone: online, with the engine's progress lines, stopped after 15 minutes of silence. */
export async function kelmTransfer(
  _root: string,
  _args: string[],
  _options: TransferOptions = {},
): Promise<KelmResult> {
  throw new Error('being written')
}
