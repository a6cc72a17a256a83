import type { Refused } from '../../base/refused.ts'
import { within } from '../../base/time-limit.ts'
import { isShutOut } from '../cloud/team-requests.ts'
import { type HostedProject, projectTeamOf, tagsRoot } from '../projects/hosted-project.ts'
import { sinceLines } from './news-lines.ts'
import { onBoardRings, onProjectRings } from './rings.ts'
import { type ProjectNews, projectSince } from './since.ts'

/** Rings come in bursts: one look serves those that follow each other faster than this. */
const SETTLE_MS = 400
/** However fast they follow, the first of them is not kept waiting for longer. */
const SETTLE_MOST_MS = 800
const LAST_LOOK_MS = 5000
const RETRY_MS = 5000
const RETRY_MOST_MS = 30_000

/** Tells each line of a project's news as the vault rings, for a time or for as long as the process lives. */
export async function watchProject(
  folder: string,
  onLine: (line: string) => void,
  { forMs }: { forMs?: number } = {},
): Promise<{ ok: true; lines: string[] } | Refused> {
  const project = tagsRoot(folder, 'watch listens to a hosted project: push it first (`quarn push`)')
  if (!project.ok) return project
  const start = await projectSince(folder, { whole: true })
  if (!start.ok) return start

  const lines: string[] = []
  const tell = (news: ProjectNews) => {
    for (const line of sinceLines(news)) {
      lines.push(line)
      try {
        onLine(line)
      } catch {}
    }
  }
  let shut = (_: Refused) => {}
  const ended = new Promise<Refused | undefined>(resolve => {
    // Without a time, too, the process lives on while no socket is open.
    const timer = forMs === undefined ? setInterval(() => {}, 2 ** 30) : setTimeout(resolve, forMs)
    shut = why => {
      clearInterval(timer)
      resolve(why)
    }
  })
  const looks = looksFrom(project, start.cursor, tell, shut)
  const team = await projectTeamOf(project.id)
  const stops = [await onProjectRings(project, looks.ring)]
  // Posts ring at the board's own bell.
  if (team !== null) stops.push(await onBoardRings(team, looks.ring))
  const why = await ended
  await within(looks.last(), LAST_LOOK_MS)
  for (const stop of stops) stop()
  return why ?? { ok: true, lines }
}

type Looks = {
  /** Something rang: a look follows soon. */
  ring(): void
  /** Looks once more, and then never again. */
  last(): Promise<void>
}

/** Reads the news from a cursor on, one look at a time. `shut` hears that they are open to this person no more. */
function looksFrom(
  project: HostedProject,
  from: string,
  tell: (news: ProjectNews) => void,
  shut: (why: Refused) => void,
): Looks {
  let cursor = from
  let isWanted = false
  let running: Promise<void> | undefined
  let timer: NodeJS.Timeout | undefined
  let rangAt: number | undefined
  let failures = 0
  let isOver = false

  const look = (): Promise<void> => {
    clearTimeout(timer)
    rangAt = undefined
    isWanted = true
    running ??= lookAll().finally(() => (running = undefined))
    return running
  }
  const lookAll = async () => {
    while (isWanted) {
      isWanted = false
      const news = await projectSince(project.root, { cursor, whole: true }).catch(() => undefined)
      if (news?.ok === false && isShutOut(news.error)) return shut(news)
      if (!news?.ok) return lookLater()
      failures = 0
      cursor = news.cursor
      tell(news)
    }
  }
  // The next ring may be long in coming, and what was rung for is still untold.
  const lookLater = () => {
    if (!isOver) timer = setTimeout(look, Math.min(RETRY_MS * 2 ** failures++, RETRY_MOST_MS))
  }
  return {
    ring() {
      if (isOver) return
      rangAt ??= Date.now()
      clearTimeout(timer)
      timer = setTimeout(look, Math.max(0, Math.min(SETTLE_MS, rangAt + SETTLE_MOST_MS - Date.now())))
    },
    async last() {
      isOver = true
      await look()
    },
  }
}
