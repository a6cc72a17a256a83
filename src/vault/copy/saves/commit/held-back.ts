import { resolve } from 'node:path'
import { secretWords } from '../../../never-share/private-keys.ts'

/** What the running save of a project held out: private keys, and files that could not be read to tell. */
type HeldBack = { keys: string[]; unread: string[] }

const keysHeldBack = new Map<string, HeldBack>()

export function heldBackOf(root: string): HeldBack | undefined {
  return keysHeldBack.get(resolve(root))
}

export function addHeldBack(root: string, held: HeldBack): void {
  const before = heldBackOf(root)
  keysHeldBack.set(resolve(root), {
    keys: [...new Set([...(before?.keys ?? []), ...held.keys])],
    unread: [...new Set([...(before?.unread ?? []), ...held.unread])],
  })
}

/** A version cycle begins: what the save before held out is told no more. */
export function forgetHeldBack(root: string): void {
  keysHeldBack.delete(resolve(root))
}

export function heldBackWords(held: HeldBack | undefined): string | undefined {
  const words = [
    ...[...new Set(held?.keys.map(secretWords))].map(
      what => `never shared, ${what}: ${held!.keys.filter(path => secretWords(path) === what).join(', ')}`,
    ),
    ...(held?.unread.length
      ? [
          `held out of this save, its first bytes could not be read to tell whether it is a private key (read again at the next save): ${held.unread.join(', ')}`,
        ]
      : []),
  ]
  return words.length > 0 ? words.join('; ') : undefined
}
