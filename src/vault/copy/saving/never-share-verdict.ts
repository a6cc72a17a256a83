export type NeverShareVerdict = {
  neverShared: boolean
  inHistory?: boolean
  holdsSecrets: boolean
  words: string
}

/** Whether one path is shared, and why. */
export async function neverShareVerdict(_root: string, _path: string): Promise<NeverShareVerdict> {
  throw new Error('not built')
}
