import { Failure } from '../output/failure.ts'

/** A host is letters, digits and dots, or a number in brackets: anything else could be read as two different ones. */
const VAULT = /^(vellorans?):\/\/([a-z0-9.-]+|\[[0-9a-f:.]+\])(:\d+)?(?=[/?#]|$)/i

/** The vault's own address: scheme and host, without the path that names a project. */
export function vaultOrigin(address: string): string {
  const parts = VAULT.exec(address)
  if (!parts) throw new Failure(`${address} is no address of a vault`)
  return parts[0].toLowerCase()
}
