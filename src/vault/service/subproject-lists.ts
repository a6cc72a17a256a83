import { isRecent } from '../../base/recent.ts'
import { pathKey } from '../../install/path-key.ts'
import type { ServiceHost } from './service-host.ts'
import type { Subproject } from './service-types.ts'

const KEPT_MS = 60_000

/** The subprojects of heard copies, each copy's asked for at most once a minute. */
export type SubprojectLists = {
  of(root: string): Promise<Subproject[] | null>
  known(root: string): Subproject[]
  forget(root: string): void
}

export function subprojectLists({ subprojectsOf }: ServiceHost): SubprojectLists {
  const lists = new Map<string, { at: number; asked: Promise<Subproject[] | null>; links: Subproject[] }>()

  async function ask(root: string): Promise<Subproject[] | null> {
    try {
      return subprojectsOf ? await subprojectsOf(root) : []
    } catch {
      return null
    }
  }

  return {
    async of(copy) {
      const key = pathKey(copy)
      const kept = lists.get(key)
      if (kept && isRecent(kept.at, KEPT_MS)) return kept.asked
      const list = { at: Date.now(), asked: ask(copy), links: kept?.links ?? [] }
      lists.set(key, list)
      const links = await list.asked
      if (links) list.links = links
      else if (lists.get(key) === list) lists.delete(key)
      return links
    },
    known: copy => lists.get(pathKey(copy))?.links ?? [],
    forget: copy => void lists.delete(pathKey(copy)),
  }
}
