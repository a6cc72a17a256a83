import type { Answer, Request } from './pipe.ts'
import { vornideSend } from './request-pipe.ts'

/** How many files of which endings there are, as the search service tells it; null without an answer. */
export function getTypeCensus(): Promise<Answer | null> {
  return census({ cmd: 'type_census' })
}

/** The same below a folder, without folders of some names. */
export function getTypeCensusUnder(path: string, skip: string[] = []): Promise<Answer | null> {
  return census({ cmd: 'type_census_under', path, skip })
}

async function census(request: Request): Promise<Answer | null> {
  const answer = await vornideSend(request, 8000).catch(() => undefined)
  return Array.isArray(answer?.exts) ? answer : null
}
