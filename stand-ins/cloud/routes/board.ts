/*
 * Reads and writes a team's board over one path. byBoard checks the token and the badge before
 * either handler runs. Depending on its query, a GET yields the list of threads, what was written
 * since a version, or a page of one thread; a POST takes a batch of entries. Both name a thread
 * through placeOf, so the same key leads to the same thread. Answers to writes are kept by op, so
 * a batch sent again does not write twice.
 */
import { type Cloud, now } from '../cloud-context.ts'
import { type Answer, type Ask, count, ok, refuse, text } from '../http/answer.ts'
import { batchOf, type Call } from '../http/batch.ts'
import { bearer, open, projectRefusal, type Route } from '../http/routes.ts'
import { staleness, tokenHolder } from '../project-entry.ts'
import type { Account } from '../state/accounts.ts'
import { answerOf, keepAnswer } from '../state/answered.ts'
import {
  type Author,
  agentNumber,
  boardVersion,
  type Entry,
  entriesOf,
  entriesSince,
  type Level,
  type Place,
  threadAt,
  threadsOf,
  writeEntry,
} from '../state/board.ts'
import { projectById } from '../state/projects.ts'
import { badgeOf } from '../state/teams.ts'

export const board: Route[] = [byBoard('GET', readBoard), byBoard('POST', writeBoard)]

/**
 * One entry or thread more than this is fetched to learn whether another page follows, and is then
 * cut off.
 */
const PAGE = 200

type OnBoard = { team: string; account: Account }

/** A route that takes the token of the team's board. */
function byBoard(method: string, answer: (cloud: Cloud, ask: Ask, on: OnBoard) => Answer): Route {
  return open('vault', method, '/v1/teams/:team/board', (cloud, ask) => {
    const team = ask.params.team!
    const holder = tokenHolder(cloud, bearer(ask))
    if (!holder.ok) return projectRefusal(holder.why)
    const { token, account } = holder
    // The badge is read at every request, so a member turned visitor is shut out even with a token
    // that is not stale.
    const badge = badgeOf(cloud.state, team, account.id)
    if (token.kind !== 'board' || token.board !== team || badge === undefined || badge === 'visitor') {
      return refuse(403, 'board_closed', 'your badge on this team does not open its board')
    }
    const stale = staleness(cloud, token)
    return stale ? projectRefusal(stale) : answer(cloud, ask, { team, account })
  })
}

function readBoard(cloud: Cloud, ask: Ask, { team }: OnBoard): Answer {
  if (ask.query.has('list')) return listThreads(cloud, ask, team)
  if (ask.query.has('since')) return readSince(cloud, ask, team)
  const place = placeOf(cloud, team, Object.fromEntries(ask.query), ask.query.get('branch'))
  if (!place) return refuse(404, 'not_found', 'no such project on this board')
  const thread = threadAt(cloud.state, team, place, now(cloud))
  const limit = count(ask.query.get('limit'), 50, 1, 500)
  const before = count(ask.query.get('before'), Number.MAX_SAFE_INTEGER, 0, Number.MAX_SAFE_INTEGER)
  const hidden = ask.query.get('hidden') === '1'
  // The extra entry is the oldest and comes first: with a limit of 2 and 7, 8, 9 found, 7 is cut,
  // 8 and 9 are sent, and before is 8 for the next page.
  const found = entriesOf(cloud.state, team, thread.tk, { before, limit: limit + 1, hidden, now: now(cloud) })
  const more = found.length > limit
  const entries = more ? found.slice(1) : found
  return ok({ thread, entries, more, ...(more && { before: String(entries[0]!.seq) }) })
}

function listThreads(cloud: Cloud, ask: Ask, team: string): Answer {
  const after = count(ask.query.get('after'), 0, 0, Number.MAX_SAFE_INTEGER)
  const found = threadsOf(cloud.state, team, after, PAGE + 1, now(cloud))
  const page = found.slice(0, PAGE)
  const next = found.length > PAGE ? { next: String(page.at(-1)!.place) } : {}
  return ok({ threads: page.map(({ thread }) => thread), ...next })
}

/** What was written on the whole board after a batch. */
function readSince(cloud: Cloud, ask: Ask, team: string): Answer {
  const since = count(ask.query.get('since'), 0, 0, Number.MAX_SAFE_INTEGER)
  const found = entriesSince(cloud.state, team, since, PAGE + 1, now(cloud))
  const entries = found.slice(0, PAGE)
  const more = found.length > PAGE
  // With more to come, the version stops at the last entry sent: if that is 540, the client goes
  // on from 540. The board's own version would skip what was cut off.
  const version = more ? entries.at(-1)!.entry.seq : boardVersion(cloud.state, team)
  return ok({ version, entries, clocks: [], ...(more && { more }) })
}

/** Where a thread is, from either way to name it. Undefined for a project of another team. */
function placeOf(cloud: Cloud, team: string, on: Record<string, unknown>, branch: string | null): Place | undefined {
  const { level, label } = on
  const key = text(on.key)
  // Either project and path are given apart or key joins them: abc:src/a.ts yields abc, then
  // slice(4) yields src/a.ts. The path may itself hold a colon, as just the first one splits.
  const given = text(on.project) || key.split(':')[0]!
  if (level === 'team' || given === '') return { level: 'team', key: '' }
  const project = projectById(cloud.state, given.toLowerCase())
  if (!project || project.team !== team) return undefined
  const path = text(on.path) || key.slice(given.length + 1)
  if (path === '') return { level: 'project', key: project.id }
  const known = level === 'folder' || level === 'file' ? (level as Level) : levelOfPath(cloud, project.id, path, branch)
  return { level: known, key: `${project.id}:${path}`, label: text(label) || path }
}

function levelOfPath(cloud: Cloud, project: string, path: string, branch: string | null): Level {
  const saves = cloud.vault.repository(project)
  const latest = saves?.branch(branch ?? 'main')?.latest
  // It is a folder just when the latest save has a folder and no file at that path. An unknown
  // repository, branch or path counts as a file.
  const isFolder = latest !== undefined && !saves?.file(latest, path) && saves?.folder(latest, path) !== undefined
  return isFolder ? 'folder' : 'file'
}

/** Takes a batch of entries, each once however often it comes. */
function writeBoard(cloud: Cloud, ask: Ask, on: OnBoard): Answer {
  const batch = batchOf(ask)
  if (!batch.ok) return batch.answer
  const write = () => batch.calls.map(call => writeOnce(cloud, on, call))
  return ok({ answers: cloud.state.transaction(write).immediate() })
}

function writeOnce(cloud: Cloud, on: OnBoard, call: Call): unknown {
  const op = text(call.op)
  // Looked up before the call is examined, so a repeat gets its first answer even if its project
  // has since left the team.
  const known = answerOf(cloud.state, on.team, op)
  if (known !== undefined) return { ...(known as object), replayed: true }
  const branchId = text(call.branch) || null
  const place = placeOf(cloud, on.team, (call.on ?? {}) as Record<string, unknown>, branchId)
  const said = typeof call.text === 'string' ? call.text : ''
  // The text is trimmed for this test alone and stored as it was sent.
  if (op === '' || said.trim() === '')
    return refuse(400, 'bad_request', 'an entry has a text and an op of its own').json
  if (!place) return refuse(404, 'not_found', 'no such project on this board').json
  const thread = threadAt(cloud.state, on.team, place, now(cloud))
  const author = authorOf(cloud, on, call)
  const entry = writeEntry(
    cloud.state,
    on.team,
    thread,
    { at: typeof call.at === 'number' ? call.at : now(cloud), text: said, author, ...aboutEntry(cloud, place, call) },
    text(call.title) || undefined,
  )
  const number = author.number === undefined ? {} : { number: author.number }
  const answer = {
    ok: true,
    id: entry.id,
    seq: entry.seq,
    thread: threadAt(cloud.state, on.team, place, now(cloud)),
    ...number,
  }
  // Reached by written entries alone: a refused call returns earlier, keeps no answer and may come
  // again with the same op.
  keepAnswer(cloud.state, on.team, op, answer)
  return answer
}

function aboutEntry(cloud: Cloud, place: Place, call: Call): Partial<Entry> {
  const { position, replyTo, expiresIn } = call
  const save = position as Entry['save']
  // The key's part before the first colon is the project's id; the key of a project's own thread
  // has no colon and is used whole.
  const branch = cloud.vault.repository(place.key.split(':')[0]!)?.branch(text(call.branch))
  return {
    ...(branch && { branch: { id: branch.id, name: branch.name } }),
    ...(save && { save }),
    ...(typeof replyTo === 'string' && { replyTo }),
    ...(typeof expiresIn === 'number' && { expires: now(cloud) + expiresIn }),
  }
}

/** A person is known by the token; an agent says who it is, and whose it is follows from the token. */
function authorOf(cloud: Cloud, { team, account }: OnBoard, call: Call): Author {
  if (call.by !== 'agent') return { kind: 'person', name: account.name }
  const { client, session, name, model } = (call.agent ?? {}) as Record<string, unknown>
  // Without a session an agent gets no number. A missing name falls back on the client, then on
  // the word agent.
  const number = session ? { number: agentNumber(cloud.state, team, text(client), text(session)) } : {}
  return {
    kind: 'agent',
    name: text(name) || text(client) || 'agent',
    client: text(client),
    ...(text(session) && { session: text(session) }),
    ...(text(model) && { model: text(model) }),
    ...number,
    of: account.name,
  }
}
