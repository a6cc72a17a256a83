import { dirname, join } from 'node:path'
import { realOf } from '../base/real-of.ts'
import { getBaseDataDir } from './base-data-folder.ts'
import { pathKey } from './path-key.ts'

/** Where a successor of each token waits for the run that needs it. */
export const successorsFolder = (): string => join(getBaseDataDir(), 'token-next')

/**
 * Whether a file may hold a sign-in or a key of ours, which no page is shown. They lie in the data folder itself, while
 * what is made for pages has folders of its own in there. Linux shows what programs were started with as files, too.
 */
export function mayHoldOwnSecret(path: string): boolean {
  const real = realOf(path)
  const folders = [getBaseDataDir(), successorsFolder()].map(folder => pathKey(realOf(folder)))
  return folders.includes(pathKey(dirname(real))) || real.startsWith('/proc/')
}
