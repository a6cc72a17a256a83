/*
 * Gathers what waits in the projects into one list of rows, each with a button that leads to the
 * place where it is dealt with. Clashes come first, then what the project list itself tells, then
 * runs to be allowed, and a new version is put before them all. The rows are worked out at each
 * render but shown from a copy in state, which is replaced late while the mouse moves in the list
 * below. The cloud is asked once, on mounting, and the refreshed project list then brings new
 * rows.
 */
import { useEffect, useState } from 'preact/hooks'
import { type Project, velloran } from '../bridge.ts'
import { count } from '../counts-and-sizes.ts'
import { Icon, type IconName } from '../icons/icon.tsx'
import { authorsOf, listed } from '../people-names.ts'
import { sentence } from '../reword-refusals.ts'
import { waitingRunsOf } from '../state/actions.ts'
import { areInVersions, versionsTold } from '../state/clash.ts'
import { get, send } from '../state/get-and-send.ts'
import { inTurn } from '../state/in-turn.ts'
import { openProject } from '../state/open-project.ts'
import { choose, lookAtSettings, RUNS, UPDATES } from '../state/place.ts'
import { projects, refreshProjects } from '../state/projects.ts'
import { waiting as newVersion } from '../state/updates.ts'
import { pointedAt } from './list.tsx'
import { useAnswer } from './loading.tsx'

/**
 * Bounds the projects that are asked one by one, for clashes, for runs and in the cloud. The loop
 * over status costs no calls and goes through all of them.
 */
const LOOKED_AT = 12
/**
 * Cut only when drawn, so a sixth row moves up once one before it is gone.
 */
const MOST = 5
/** Whoever reaches for something has done so by then. */
const REST_MS = 1500

/**
 * The path is empty for the row about a new version, which belongs to no project.
 */
type Wait = { path: string; name: string; icon: IconName; text: string; verb: string; act(): void }

/** What waits for the person in any of the latest projects. The list below stays in place while the mouse moves in it. */
export function WaitsForYou({ above }: { above: string }) {
  const all = projects.value?.projects ?? []
  const latest = all.slice(0, LOOKED_AT)
  // One string stays equal from render to render while the same projects stand in the same order;
  // a mapped array would be a new one each time.
  const needs = [latest.map(({ path }) => path).join('\n')]
  // A failed question leaves undefined in its place. So one project cannot spoil the answers of
  // the rest, and the answer at an index belongs to the project at that index in latest.
  const ofEach = <T,>(ask: (path: string) => Promise<T>) =>
    Promise.all(latest.map(({ path }) => ask(path).catch(() => undefined)))
  const { answer: clashes } = useAnswer(() => ofEach(velloran.vaultSuperposed), needs)
  const { answer: runs } = useAnswer(() => ofEach(path => inTurn(() => waitingRunsOf(path))), needs)
  // void keeps the promise from being returned to the effect, which expects a cleanup function or
  // nothing.
  useEffect(() => void lookAtCloud(latest), [])
  const waits: Wait[] = latest.flatMap(({ path, name }, at) => {
    const open = clashes?.[at]?.open ?? []
    if (open.length === 0) return []
    const text = areInVersions(
      open.map(clash => clash.path),
      versionsTold(open),
    )
    const act = () => {
      openProject(path)
      // There is a first one, as projects without open clashes were left out above.
      choose(open[0]!.path)
    }
    return { path, name, icon: 'two versions', text, verb: 'Choose', act }
  })
  // The first case that fits wins, so a project gives at most one row here: one in conflict with
  // three incoming saves shows only the conflict. Unsent saves alone give none; the last push must
  // have failed too.
  for (const { path, name, status, detail = '', incoming, lastPush, unpushedAt } of all) {
    if (status === 'error') continue
    if (status === 'conflict') {
      waits.push({ path, name, icon: 'two versions', text: detail, verb: 'Choose', act: () => openProject(path) })
    } else if (incoming?.length) {
      const from = authorsOf(incoming)
      const text = `${count(incoming.length, 'new save')} from ${from}`
      waits.push({
        path,
        name,
        icon: 'get',
        text,
        verb: incoming.length === 1 ? 'Get it' : 'Get them',
        act: () => opened(path, get),
      })
    } else if (unpushedAt && lastPush?.error) {
      const text = `not everything is sent. ${sentence(lastPush.error)}`
      waits.push({ path, name, icon: 'offline', text, verb: 'Try again', act: () => opened(path, send) })
    }
  }
  for (const [at, { path, name }] of latest.entries()) {
    const who = runs?.[at] ?? []
    if (who.length === 0) continue
    const text = `${listed(who, 'people')} set off something that runs once you allow it`
    waits.push({ path, name, icon: 'waits', text, verb: 'Look', act: () => lookAtRuns(path) })
  }
  // One that somebody has tried to install before only waits in the settings.
  if (newVersion.value && !newVersion.value.triedBefore) {
    const text = `${newVersion.value.version} is here, and waits for a restart`
    // Put in front, so that the cut to MOST cannot drop it.
    waits.unshift({ path: '', name: 'Velloran', icon: 'get', text, verb: 'Update', act: () => lookAtSettings(UPDATES) })
  }
  const [shown, show] = useState(waits)
  const isReaching = pointedAt.value === above
  // Depends on the paths and texts, not on the array, which is new at each render and would
  // restart the wait every time.
  useEffect(() => {
    if (!isReaching) return show(waits)
    let rest: ReturnType<typeof setTimeout>
    const wait = () => {
      clearTimeout(rest)
      // Each move starts the time anew: with moves at 0 and 1000 ms, the rows change at 2500 ms.
      rest = setTimeout(show, REST_MS, waits)
    }
    // Starts the time also for a mouse that does not move again.
    wait()
    addEventListener('pointermove', wait)
    // Also runs before newer rows take over, so a pending timer cannot put older ones back.
    return () => {
      clearTimeout(rest)
      removeEventListener('pointermove', wait)
    }
  }, [isReaching, waits.map(({ path, text }) => path + text).join('\n')])
  if (shown.length === 0) return null
  return (
    <ul class="wait" aria-label="Waiting for you">
      {shown.slice(0, MOST).map(({ path, name, icon, text, verb, act }) => (
        <li key={path + icon}>
          <Icon name={icon} />
          <span class="grow">
            <b>{name}:</b> {text}
          </span>
          <button type="button" aria-label={`${verb}: ${name}, ${text}`} onClick={act}>
            {verb}
          </button>
        </li>
      ))}
    </ul>
  )
}

function lookAtRuns(path: string): void {
  openProject(path)
  lookAtSettings(RUNS)
}

const RECENT_MS = 60_000

/** Nothing tells that others sent something: the cloud is asked about each project. */
async function lookAtCloud(latest: Project[]): Promise<void> {
  const asked = latest
    .filter(({ vaultAt }) => vaultAt)
    .map(({ path }) => inTurn(() => velloran.vaultCheckRemote(path, RECENT_MS)).catch(() => undefined))
  // Each failure was caught above, so the refresh follows even if some projects could not be
  // checked. It is left out where none was asked.
  await Promise.all(asked)
  if (asked.length > 0) await refreshProjects()
}

/**
 * The action is given no path, so the project has to be opened before it is called.
 */
function opened(path: string, act: () => Promise<void>): void {
  openProject(path)
  void act()
}
