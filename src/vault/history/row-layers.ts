import type { SaveRow } from './save-row.ts'

/** Adds to rows what another part of the vault knows of those saves. */
export type RowLayer = (copy: string, rows: SaveRow[]) => Promise<SaveRow[]>

export type RowLayerName = 'clashes' | 'tags'

const layers = new Map<RowLayerName, RowLayer>()

export function addRowLayer(name: RowLayerName, layer: RowLayer): void {
  layers.set(name, layer)
}

export async function withRowLayer(name: RowLayerName, copy: string, rows: SaveRow[]): Promise<SaveRow[]> {
  const layer = layers.get(name)
  return layer ? layer(copy, rows) : rows
}

export function resetForTests(): void {
  layers.clear()
}
