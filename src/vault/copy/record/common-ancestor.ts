/** The newest save that two saves both come from. */
export async function commonAncestor(root: string, a: string, b: string, depth = 2000): Promise<string | null> {
  throw new Error(`not built: ${root} ${a} ${b} ${depth}`)
}
