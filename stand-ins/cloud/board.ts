import { SLASHES_AROUND } from '../../src/base/texts.ts'
import type { Account } from './accounts.ts'
import {
  boardVersion,
  clocksSince,
  entriesBy,
  entriesOf,
  entriesSince,
  type Level,
  type Place,
  type Posted,
  threadAt,
  threadsOf,
} from './board-threads.ts'
import { type Cloud, now } from './cloud-context.ts'
import { type Answer, type Ask, BATCH_MOST, count, ok, refuse, text } from './http/answer.ts'
import { bearer, type Route } from './http/routes.ts'
import { projectById, projectsOfTeam } from './projects.ts'
import { projectRefusal, staleness, tokenHolder } from './scoped-tokens.ts'
import { type Badge, badgeOf } from './teams.ts'
import type { VaultBranch } from './vault-types.ts'

export const board: Route[] = [byBoard('GET', readBoard)]

const NAME_MOST = 80
/** How many threads one page of the list holds, and how many entries one answer to what is new. */
const PAGE = 200

/** A route that takes the token of the team's board. */
export function byBoard(method: string, answer: (cloud: Cloud, ask: Ask, on: OnBoard) => Answer): Route {
  const enter: Route['enter'] = (cloud, ask) => {
    const entry = enterBoard(cloud, bearer(ask), ask.params.team!)
    return 'status' in entry ? entry : ask => answer(cloud, ask, entry)
  }
  return { service: 'vault', method, path: '/v1/teams/:team/board', bodyMost: BATCH_MOST, enter }
}

function readBoard(cloud: Cloud, ask: Ask, { team, account }: OnBoard): Answer {
  if (ask.query.has('list')) return listThreads(cloud, ask, team)
  if (ask.query.has('since')) return readSince(cloud, ask, team)
  if (ask.query.has('by')) return readAuthor(cloud, ask, team)
  const place = placeOf(cloud, team, Object.fromEntries(ask.query), ask.query.get('branch'))
  if (!place) return refuse(404, 'not_found', 'no such project on this board')
  const thread = threadAt(cloud.state, team, place, now(cloud))
  const { page, told } = pageOf(cloud, ask, team)
  const read = (more = {}) => entriesOf(cloud.state, team, thread, { ...page, asker: account.id, ...more })
  const answer = told(read(), entry => entry.seq)
  // The first page begins with what is pinned, however old that is.
  const isFirst = answer.more && !ask.query.has('before')
  const pinned = isFirst ? read({ before: answer.entries[0]!.seq, pinned: true }) : []
  return ok({ thread, ...answer, entries: [...pinned, ...answer.entries] })
}

/** What somebody wrote, in whatever thread. */
function readAuthor(cloud: Cloud, ask: Ask, team: string): Answer {
  const name = text(ask.query.get('by'))
  if (name === '' || name.length > NAME_MOST) return refuse(400, 'bad_name', `a name has 1 to ${NAME_MOST} characters`)
  const { page, told } = pageOf(cloud, ask, team)
  const found = entriesBy(cloud.state, team, name, page)
  const author = found.at(-1)?.entry.author
  const isOneSession = name.includes('#') || author?.name.toLowerCase() === name.toLowerCase()
  return ok({
    by: name.includes('#') && author ? author.name : name,
    ...(isOneSession && author?.number !== undefined && { number: author.number }),
    ...told(found, ({ entry }) => entry.seq),
  })
}

/** The page that was asked for, read one entry further to know whether more follow, and how it is told. */
function pageOf(cloud: Cloud, ask: Ask, team: string) {
  const limit = count(ask.query.get('limit'), 50, 1, 500)
  const before = Math.min(
    count(ask.query.get('before'), Number.MAX_SAFE_INTEGER, 0, Number.MAX_SAFE_INTEGER),
    readableVersion(cloud, team) + 1,
  )
  const page = { before, limit: limit + 1, hidden: ask.query.get('hidden') === '1', now: now(cloud) }
  const told = <T>(found: T[], seqOf: (one: T) => number) => {
    const more = found.length > limit
    const entries = more ? found.slice(1) : found
    return { entries, more, ...(more && { before: String(seqOf(entries[0]!)) }) }
  }
  return { page, told }
}

function listThreads(cloud: Cloud, ask: Ask, team: string): Answer {
  const restarted = cloud.switches.boardRestarts > 0
  if (restarted) cloud.switches.boardRestarts--
  const after = restarted ? 0 : count(ask.query.get('after'), 0, 0, Number.MAX_SAFE_INTEGER)
  const length = cloud.switches.boardPage ?? PAGE
  const found = threadsOf(cloud.state, team, after, length + 1, now(cloud))
  const page = found.slice(0, length)
  const next = found.length > length ? { next: String(page.at(-1)!.place) } : {}
  return ok({ threads: page.map(({ thread }) => thread), ...next, ...(restarted && { restarted }) })
}

/** What was written on the whole board after a batch, and which threads got another end. */
function readSince(cloud: Cloud, ask: Ask, team: string): Answer {
  const since = count(ask.query.get('since'), 0, 0, Number.MAX_SAFE_INTEGER)
  const length = cloud.switches.boardPage ?? PAGE
  const between = { since, upTo: readableVersion(cloud, team), limit: length + 1, now: now(cloud) }
  const found = entriesSince(cloud.state, team, between)
  const more = found.length > length
  const page = found.slice(0, length)
  const version = more ? page.at(-1)!.entry.seq : between.upTo
  const entries = firstAsked(
    ask,
    page.filter(({ thread }) => !thread.hidden),
  )
  const clocks = clocksSince(cloud.state, team, since, version, now(cloud))
  return ok({ version, entries, clocks, ...(more && { more }) })
}

/** The page with what its asker wants first at its head; else it stays in its order. */
function firstAsked(ask: Ask, page: Posted[]): Posted[] {
  const list = (name: string) => (ask.query.get(name) ?? '').split(',').filter(word => word !== '')
  const [authors, branches, paths] = [list('first_authors'), list('first_branch'), list('first_paths')]
  const isFirst = ({ thread, entry }: Posted) =>
    authors.includes(entry.author.name) ||
    branches.includes(entry.branch.id) ||
    paths.some(path => thread.key.endsWith(`:${path}`))
  return [...page.filter(isFirst), ...page.filter(posted => !isFirst(posted))]
}

/** How far readers see: a test may have them lag behind the newest write. */
function readableVersion(cloud: Cloud, team: string): number {
  const version = boardVersion(cloud.state, team)
  if (cloud.switches.boardLag === 0) return version
  cloud.switches.boardLag--
  return Math.max(0, version - 1)
}

export type OnBoard = { team: string; account: Account; badge: Badge }

/** Whether the holder of a board's token may read and write there. */
export function enterBoard(cloud: Cloud, bearer: string | undefined, team: string): OnBoard | Answer {
  const holder = tokenHolder(cloud, bearer)
  if (!holder.ok) return projectRefusal(holder.why)
  const { token, account } = holder
  const badge = badgeOf(cloud.state, team, account.id)
  if (token.kind !== 'board' || token.board !== team || badge === undefined || badge === 'visitor') {
    return refuse(403, 'board_closed', 'your badge on this team does not open its board')
  }
  const stale = staleness(cloud, token)
  return stale ? projectRefusal(stale) : { team, account, badge }
}

/** Where a thread is, from either way to name it. Undefined for a project of another team. */
export function placeOf(
  cloud: Cloud,
  team: string,
  on: Record<string, unknown>,
  branch: string | null,
): Place | undefined {
  const { level, label } = on
  const key = text(on.key)
  const given = text(on.project) || key.split(':')[0]!
  if (level === 'team' || given === '') return { level: 'team', key: '' }
  const project = projectById(cloud.state, given.toLowerCase())
  if (!project || project.team !== team) return undefined
  const path = (text(on.path) || key.slice(given.length + 1)).replace(SLASHES_AROUND, '')
  if (path === '') return { level: 'project', key: project.id }
  const known = level === 'folder' || level === 'file' ? (level as Level) : levelOfPath(cloud, project.id, path, branch)
  // Everybody finds the thread by its label: a writer may spell the path another way, not name another one.
  const isSame = text(label).toLowerCase() === path.toLowerCase()
  return { level: known, key: `${project.id}:${path}`, label: isSame ? text(label) : path }
}

export function projectOfPlace({ key }: Place): string | undefined {
  return key === '' ? undefined : key.split(':')[0]
}

/** The branch that a writer was on; at the team's own thread it may be one of any project. */
export function branchOnBoard(
  cloud: Cloud,
  team: string,
  place: Place,
  id: string,
): { project: string; branch: VaultBranch } | undefined {
  const own = projectOfPlace(place)
  const projects = own === undefined ? projectsOfTeam(cloud.state, team).map(({ id }) => id) : [own]
  for (const project of id === '' ? [] : projects) {
    const branch = cloud.vault.repository(project)?.branch(id.toLowerCase())
    if (branch) return { project, branch }
  }
  return undefined
}

function levelOfPath(cloud: Cloud, project: string, path: string, branch: string | null): Level {
  const saves = cloud.vault.repository(project)
  const latest = (saves?.branch(branch ?? 'main') ?? saves?.branch('main'))?.latest
  const isFolder = latest !== undefined && !saves?.file(latest, path) && saves?.folder(latest, path) !== undefined
  return isFolder ? 'folder' : 'file'
}
