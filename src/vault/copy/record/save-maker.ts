export type Maker = { by: string; whoId?: string }

/** Who made a save, as the short word and identity id that the superposition record carries. */
export async function makerOf(root: string, save: string): Promise<Maker> {
  throw new Error(`not built: ${root} ${save}`)
}
