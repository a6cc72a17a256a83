/** What an AI agent says of its work: what it is about, the step it is at, its plan and its latest turn. */
export type AgentWork = {
  title?: string
  step?: string
  stepAt?: number
  /** `now` is the item in progress. */
  plan?: { now?: string } & Record<string, unknown>
  turnAt?: number
  turnEndAt?: number
}

/** The part of an agent's work that the others on the project are shown. */
type PresenceWork = AgentWork & { area?: string }

const PATHS_LOOKED_AT = 20

/** What to show of an agent's work; nothing when there is nothing to tell. */
export function workFor(work: AgentWork, paths: readonly string[]): PresenceWork | undefined {
  const area = areaOf(paths)
  const shown: PresenceWork = {
    ...(work.title && { title: work.title }),
    ...(work.step && { step: work.step, ...(work.stepAt && { stepAt: work.stepAt }) }),
    ...(work.plan?.now && { plan: work.plan }),
    ...(area && { area }),
    ...(work.turnAt && { turnAt: work.turnAt, ...(work.turnEndAt && { turnEndAt: work.turnEndAt }) }),
  }
  return Object.keys(shown).length > 0 ? shown : undefined
}

/** The folder where most of the latest paths lie, the longer one on a tie; empty when they lie in none. */
export function areaOf(paths: readonly string[]): string {
  const counts = new Map<string, number>()
  for (const path of paths.slice(-PATHS_LOOKED_AT)) {
    const end = path.lastIndexOf('/')
    const folder = path.slice(0, end + 1)
    if (end > 0) counts.set(folder, (counts.get(folder) ?? 0) + 1)
  }
  const most = [...counts].sort(([a, countA], [b, countB]) => countB - countA || b.length - a.length)[0]
  return most?.[0] ?? ''
}
