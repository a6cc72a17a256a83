import type { Shell } from '../desktop/desktop.ts'
import { browserUrlRefusal } from '../vault/cloud/origins.ts'

/** Opens a web address or a mail to somebody outside of Velloran. Answers whether it may be opened. */
export async function openInBrowser(shell: Pick<Shell, 'openAddress'>, address: string): Promise<boolean> {
  const refusal = browserUrlRefusal(address)
  if (refusal !== null) {
    console.warn(`[openInBrowser] refused: ${refusal}`)
    return false
  }
  await shell.openAddress(address)
  return true
}

/** The same for whoever waits for nothing: what goes wrong is noted. */
export function openExternal(shell: Pick<Shell, 'openAddress'>, address: string): Promise<boolean> {
  return openInBrowser(shell, address).catch((error: Error) => {
    console.error(`[OpenExternal] failed for ${address}: ${error.message}`)
    return false
  })
}
