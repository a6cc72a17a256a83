import { Failure } from './failure.ts'

/** The vault's own address: scheme and host, without the path that names a project. */
export function vaultOrigin(address: string): string {
  const parts = /^(vellorans?):\/\/([^/?#@\s]+)/i.exec(address)
  if (!parts) throw new Failure(`${address} is no address of a vault`)
  return `${parts[1]!.toLowerCase()}://${parts[2]!.toLowerCase()}`
}
