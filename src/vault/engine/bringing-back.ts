/** While `push` runs, pushes of this folder may bring these erased files back into the history. */
export async function bringingBack<T>(_folder: string, _paths: string[], push: () => Promise<T>): Promise<T> {
  return push()
}
