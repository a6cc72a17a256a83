/** The person's files put aside while a copy behind its branch moves to the newest save. */
export type RewoundFiles = { folder: string; files: { rel: string; kept: string | null }[] }

export async function keepRewound(_root: string): Promise<RewoundFiles | undefined> {
  throw new Error('not built')
}

export async function putBackRewound(_root: string, _aside: RewoundFiles | undefined, _synced: boolean): Promise<void> {
  throw new Error('not built')
}
