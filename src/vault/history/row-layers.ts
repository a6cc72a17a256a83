import type { SaveRow } from './save-row.ts'
import { withSideSaves } from './side-saves.ts'

/** Adds to rows what another part of the vault knows of those saves. It never fails a history read. */
type RowLayer = (root: string, rows: SaveRow[]) => Promise<SaveRow[]>

type RowLayerName = 'clashes' | 'tags'

const layers = new Map<RowLayerName, RowLayer>()

export function addRowLayer(name: RowLayerName, layer: RowLayer): void {
  layers.set(name, layer)
}

/** History rows with the side saves of merges, the marks of clashes and the saves' tags. */
export async function withRowLayers(root: string, rows: SaveRow[]): Promise<SaveRow[]> {
  const whole = await withSideSaves(root, rows)
  return withRowLayer('tags', root, await withRowLayer('clashes', root, whole))
}

export async function withRowLayer(name: RowLayerName, root: string, rows: SaveRow[]): Promise<SaveRow[]> {
  const layer = layers.get(name)
  return layer ? layer(root, rows) : rows
}
