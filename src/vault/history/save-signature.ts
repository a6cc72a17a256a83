/** The 64-digit id of a save as a person names it: a number, the first digits of its id or the whole id. */
export async function saveSignature(copy: string, named: string): Promise<string | null> {
  throw new Error('not built')
}
