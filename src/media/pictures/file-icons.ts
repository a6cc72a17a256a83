import { stat } from 'node:fs/promises'
import { LRUCache } from 'lru-cache'
import type { Shell } from '../../desktop/desktop.ts'
import { pathKey } from '../../install/path-key.ts'
import { imageOp } from './decoder-queue.ts'
import { keptOrMade } from './thumb-cache.ts'

/** By path alone: a file keeps its icon when its content changes. */
const icons = new LRUCache<string, string>({ max: 500 })

/** The icon that the operating system shows for a file, as a data address. */
export async function fileIcon(path: string, shell: Pick<Shell, 'icon'>): Promise<string | null> {
  const key = pathKey(path)
  const held = icons.get(key)
  if (held) return held
  const mtimeMs = await stat(path).then(
    found => found.mtimeMs,
    () => 0,
  )
  const address = await keptOrMade({ kind: 'icon', path, mtimeMs, size: 48 }, async () => {
    const icon = await shell.icon(path).catch(() => undefined)
    return icon && !icon.empty ? imageOp('png-webp', { png: icon.png(), quality: 90 }, { file: path }) : null
  })
  if (address) icons.set(key, address)
  return address
}
