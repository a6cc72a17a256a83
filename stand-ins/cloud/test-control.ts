/*
 * Gives a test routes by which it steers the running cloud: it can read the requests noted, add
 * rules, turn switches, and make changes to the state by name. The rules, requests and waits live
 * in one TestControl, which is shared and therefore altered in place. Changes are looked up in one
 * table, and each answers a sentence when it fails, which becomes a 400.
 */
import { randomBytes } from 'node:crypto'
import { accountByEmail, deleteAccount, setPushRefused, setUsage } from './accounts.ts'
import type { Cloud } from './cloud-context.ts'
import { acceptedPushes, landPush } from './engine-access.ts'
import { type Answer, type Ask, ok, refuse, text } from './http/answer.ts'
import { open, type Route } from './http/routes.ts'
import { markDeleted, projectAt, setTakenDown, shareProject, unshareProject } from './projects.ts'
import { addMember, type Badge, removeMember, teamById, teamByName } from './teams.ts'
import { defaultSwitches, type Rule, type TestControl } from './test-rules.ts'

/**
 * The key, 16 random bytes as 32 hex digits, becomes part of every control address.
 */
export function newControl(): TestControl {
  return { key: randomBytes(16).toString('hex'), rules: [], requests: [], waits: new AbortController() }
}

/** The routes that steer the cloud, below an address that only its starter knows. */
export function controlRoutes(control: TestControl): Route[] {
  const route = (method: string, path: string, answer: (cloud: Cloud, ask: Ask) => Answer): Route => {
    return open('control', method, `/control/${control.key}/${path}`, answer)
  }
  return [
    route('GET', 'requests', () => ok({ requests: control.requests })),
    route('POST', 'rules', (_cloud, ask) => {
      control.rules.push(ask.body as Rule)
      return ok()
    }),
    route('POST', 'switches', (cloud, ask) => {
      // Merges only the top level: a nested switch such as bells or pushes is replaced whole, so a
      // test must send all the fields it needs.
      Object.assign(cloud.switches, ask.body)
      return ok()
    }),
    route('POST', 'go-on', () => {
      // Ends the rules and lets the waiting go on, but keeps switches and noted requests.
      endRules(control)
      return ok()
    }),
    route('POST', 'clear', cloud => {
      Object.assign(cloud.switches, defaultSwitches())
      endRules(control)
      // Emptied in place, as others may hold the same array.
      control.requests.length = 0
      return ok()
    }),
    route('POST', 'change/:change', (cloud, ask) => change(cloud, ask)),
  ]
}

function endRules(control: TestControl): void {
  control.rules.length = 0
  // Wakes whatever waits on the signal, with the rules already gone. An aborted controller stays
  // aborted, so later waits need a fresh one.
  control.waits.abort()
  control.waits = new AbortController()
}

type Change = (cloud: Cloud, ask: Ask) => string | undefined

/** Changes of the state that no client can ask for. Each answers what was wrong with it, or nothing. */
const CHANGES: Record<string, Change> = {
  'take-down': (cloud, { body }) =>
    withProject(cloud, body.project, id => setTakenDown(cloud.state, id, text(body.sentence) || null)),
  'delete-project': (cloud, { body }) =>
    withProject(cloud, body.project, id =>
      markDeleted(cloud.state, id, Date.now(), typeof body.restoreUntil === 'number' ? body.restoreUntil : null),
    ),
  // Both the project and the account must exist; the sentence about a missing account passes out
  // through withProject.
  share: (cloud, { body }) =>
    withProject(cloud, body.project, project =>
      withAccount(cloud, body.email, account => {
        // Null takes the share away; any role other than "write" gives reading only.
        if (body.role === null) unshareProject(cloud.state, project, account)
        else shareProject(cloud.state, project, account, body.role === 'write' ? 'write' : 'read')
      }),
    ),
  badge: (cloud, { body }) => {
    // A name wins over an id.
    const team = teamByName(cloud.state, text(body.team)) ?? teamById(cloud.state, text(body.team))
    if (!team) return `no team ${body.team}`
    return withAccount(cloud, body.email, account => {
      // Null takes the member off the team; otherwise the badge is set, also for somebody already
      // on it.
      if (body.badge === null) removeMember(cloud.state, team.id, account)
      else addMember(cloud.state, team.id, account, body.badge as Badge)
    })
  },
  'refuse-pushes': (cloud, { body }) =>
    withAccount(cloud, body.email, account => setPushRefused(cloud.state, account, text(body.reason) || null)),
  usage: (cloud, { body }) =>
    withAccount(cloud, body.email, account => setUsage(cloud.state, account, body.usage as Record<string, unknown>)),
  'delete-account': (cloud, { body }) => withAccount(cloud, body.email, account => deleteAccount(cloud.state, account)),
  'ring-board': (cloud, { body }) => {
    cloud.bells.ringBoard(text(body.team), body.frame as Record<string, unknown>)
    return undefined
  },
  ring: (cloud, { body }) =>
    withProject(cloud, body.project, id => cloud.bells.ring(id, body.frame as Record<string, unknown>)),
  land: cloud => {
    // Lands every accepted push at once, which is how a push gets merged when landAfterMs is null.
    for (const push of acceptedPushes(cloud.state)) landPush(cloud, push)
    return undefined
  },
  'drop-bells': cloud => {
    cloud.bells.drop()
    return undefined
  },
}

function change(cloud: Cloud, ask: Ask): Answer {
  const wrong = CHANGES[ask.params.change!]
  const error = wrong ? wrong(cloud, ask) : `no change ${ask.params.change}`
  // Runs after failed changes as well, and before the answer, so a test that has its answer knows
  // that the review was called.
  cloud.bells.review()
  return error === undefined ? ok() : refuse(400, 'bad_request', error)
}

function withProject(cloud: Cloud, address: unknown, act: (id: string) => unknown): string | undefined {
  const project = projectAt(cloud.state, text(address))
  if (!project) return `no project ${address}`
  const wrong = act(project.id)
  // Only a string counts as an error, so act may return whatever its store function gives.
  return typeof wrong === 'string' ? wrong : undefined
}

/**
 * Unlike withProject it ignores what act returns: the only failure it tells is a missing account.
 */
function withAccount(cloud: Cloud, email: unknown, act: (id: string) => void): string | undefined {
  const account = accountByEmail(cloud.state, text(email))
  if (account) act(account.id)
  return account ? undefined : `no account of ${email}`
}
