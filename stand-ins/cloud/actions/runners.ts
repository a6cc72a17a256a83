import { randomBytes } from 'node:crypto'
import { hashOf } from '../../store/hashes.ts'
import { type Account, accountById } from '../accounts.ts'
import { type Cloud, now } from '../cloud-context.ts'
import type { CloudState } from '../cloud-state.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { byAccount, type Route } from '../http/routes.ts'
import { projectById, projectFor, projectsOfTeam } from '../projects.ts'
import { badgeOf } from '../teams.ts'

export const runners: Route[] = [
  byAccount('api', 'GET', '/api/runners', listRunners),
  byAccount('api', 'POST', '/api/runners/register', register),
  byAccount('api', 'POST', '/api/runners/unregister', unregister),
]

function listRunners(cloud: Cloud, ask: Ask, account: Account): Answer {
  const place = actionPlace(cloud, ask, account)
  if ('status' in place) return place
  const found = runnersOf(cloud.state, place.key).map(({ account: owner, ...runner }) => {
    return { ...runner, owner: accountById(cloud.state, owner)?.name ?? null, mine: owner === account.id }
  })
  return ok({ runners: found })
}

/** Switches a machine on. Doing it again is a success; a code is used up by its first use. */
function register(cloud: Cloud, ask: Ask, account: Account): Answer {
  const place = actionPlace(cloud, ask, account)
  if ('status' in place) return place
  const machine = text(ask.body.machine)
  const name = text(ask.body.name) || 'this-machine'
  const code = text(ask.body.enroll)
  if (!place.changes) return onlyReads()
  if (!isMachineId(machine)) return refuse(400, 'bad_request', 'a machine is named by its id')
  if (!/^[A-Za-z0-9][\w.-]{0,62}$/.test(name)) return refuse(400, 'bad_name', 'no action could name this machine')
  const known = runnersOf(cloud.state, place.key).find(runner => runner.machine === machine)
  if (known && known.account !== account.id)
    return refuse(409, 'taken', "this machine runs for somebody else's account")
  if (code !== '' && !useEnrollCode(cloud.state, account.id, code)) {
    return refuse(403, 'bad_code', 'that one-time code is not known, or was used before: make a new one')
  }
  const runner = { machine, name: freeName(cloud, place.key, machine, name), account: account.id }
  keepRunner(cloud.state, place.key, { ...runner, since: known?.since ?? now(cloud) })
  return ok({ name: runner.name })
}

/** An action that names a machine means one alone: a second one of that name gets a number behind it. */
function freeName(cloud: Cloud, place: string, machine: string, wished: string): string {
  const [kind, id = ''] = place.split('/')
  const beside =
    kind === 'team'
      ? projectsOfTeam(cloud.state, id).map(project => `project/${project.id}`)
      : [`team/${projectById(cloud.state, id)?.team}`]
  const others = [place, ...beside].flatMap(one => runnersOf(cloud.state, one)).filter(one => one.machine !== machine)
  const taken = new Set(others.map(({ name }) => name))
  let name = wished
  for (let count = 2; taken.has(name); count++) name = `${wished.slice(0, 58)}-${count}`
  return name
}

function unregister(cloud: Cloud, ask: Ask, account: Account): Answer {
  const place = actionPlace(cloud, ask, account)
  if ('status' in place) return place
  const machine = text(ask.body.machine)
  const known = runnersOf(cloud.state, place.key).find(runner => runner.machine === machine)
  if (!known) return refuse(404, 'not_found', 'this machine is no runner there')
  if (known.account !== account.id && !place.manages)
    return refuse(403, 'not_yours', "this machine is somebody else's: they and the team's admins switch it off")
  dropRunner(cloud.state, place.key, machine)
  return ok()
}

/** A machine that its person switched on for a place, `project/<id>` or `team/<id>`. */
type Runner = { machine: string; name: string; account: string; since: number }

/** People see the id where a machine has no name. */
export function isMachineId(text: string): boolean {
  return /^[\w-]{8,64}$/.test(text)
}

export function runnersOf(state: CloudState, place: string): Runner[] {
  const rows = state.prepare('SELECT machine, name, account, since FROM runners WHERE place = ? ORDER BY since')
  return rows.all(place) as Runner[]
}

function keepRunner(state: CloudState, place: string, runner: Runner): void {
  state
    .prepare(
      `INSERT INTO runners (place, machine, name, account, since) VALUES (@place, @machine, @name, @account, @since)
       ON CONFLICT (place, machine) DO UPDATE SET name = @name, account = @account`,
    )
    .run({ place, ...runner })
}

function dropRunner(state: CloudState, place: string, machine: string): void {
  state.prepare('DELETE FROM runners WHERE place = ? AND machine = ?').run(place, machine)
}

/** A code with which one machine that has no application is switched on, once. */
export function makeEnrollCode(state: CloudState, account: string): string {
  const code = randomBytes(9).toString('hex')
  state.prepare('INSERT INTO enroll_codes (hash, account) VALUES (?, ?)').run(hashOfCode(code), account)
  return code
}

function useEnrollCode(state: CloudState, account: string, code: string): boolean {
  const used = state.prepare('DELETE FROM enroll_codes WHERE hash = ? AND account = ?').run(hashOfCode(code), account)
  return used.changes > 0
}

function hashOfCode(code: string): string {
  return hashOf(code.trim().toLowerCase())
}

/** What runners and secrets belong to: one project, or all of a team's. */
type ActionPlace = { key: string; changes: boolean; manages: boolean }

/** The place that a request names, and whether its asker may change what belongs to it, and what is others' there. */
export function actionPlace(cloud: Cloud, ask: Ask, account: Account): ActionPlace | Answer {
  const team = ask.method === 'GET' ? ask.query.get('team') : ask.body.team
  if (typeof team === 'string') {
    const badge = badgeOf(cloud.state, team, account.id)
    if (badge === undefined) return refuse(404, 'not_found', 'no such team, or you are not on it')
    const manages = badge === 'owner' || badge === 'admin'
    return { key: `team/${team}`, changes: manages || badge === 'editor', manages }
  }
  const found = projectFor(cloud, account, ask.method === 'GET' ? ask.query.get('project') : text(ask.body.project))
  if (!found.ok) return found.answer
  if (found.access.role === null) return refuse(404, 'not_found', 'no such project, or you are not on it')
  const { role, manages } = found.access
  return { key: `project/${found.project.id}`, changes: role === 'write', manages }
}

export function onlyReads(): Answer {
  return refuse(403, 'no_write', 'you can read this, but not change it')
}
