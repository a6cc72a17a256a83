import { type Cloud, now } from '../cloud-context.ts'
import { type Answer, type Ask, ok, refuse, text } from '../http/answer.ts'
import { byAccount, type Route } from '../http/routes.ts'
import { type Account, accountById } from '../state/accounts.ts'
import { projectById, projectsOfTeam } from '../state/projects.ts'
import { dropRunner, isMachineId, keepRunner, runnersOf, useEnrollCode } from '../state/runners.ts'
import { actionPlace, onlyReads } from './action-places.ts'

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
  return ok()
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
