import { basename, dirname, join } from 'node:path'
import { realOf } from '../base/real-of.ts'
import { getBaseDataDir } from './base-data-folder.ts'
import { localCloudFolder } from './local-cloud-address.ts'
import { isInFolder, pathKey } from './path-key.ts'

/** Where a successor of each token waits for the run that needs it. */
export const successorsFolder = (): string => join(getBaseDataDir(), 'token-next')

/** Of the data folder's files, those with the sign-ins, the tokens of the vault and the background service, and the copies' key. */
const WITH_TOKENS = /^(cli-token|cli-logins|vault-tokens|engine-service|own-copies)\.json/

/** Whether a file holds a sign-in or a token of ours, which no page is shown. The engine gets its own by its environment. */
export function holdsOwnSecret(path: string): boolean {
  const real = pathKey(realOf(path))
  const liesIn = (folder: string) => dirname(real) === pathKey(realOf(folder))
  // The cloud that runs here keeps its letters with codes there, and the keys by which it makes tokens.
  if (isInFolder(real, realOf(localCloudFolder()))) return true
  if (liesIn(getBaseDataDir())) return WITH_TOKENS.test(basename(real))
  return liesIn(successorsFolder()) || /^\/proc\/.+\/environ$/.test(real)
}
