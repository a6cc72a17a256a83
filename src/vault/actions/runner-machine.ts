import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync } from 'node:fs'
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import { readFields } from '../../base/json-file.ts'
import { words } from '../../base/json-of.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { askAccount, type CloudAnswer } from './runner-cloud.ts'
import { type RunnerHost, runnerHost } from './runner-host.ts'
import { placeQuery, type RunnerPlace } from './runner-place.ts'

type RunnerMachine = { id: string; name: string }

const NAMELESS = 'this-machine'

/** Under which id and name this machine runs actions; a name given here is kept. */
export function machineOf(host: Pick<RunnerHost, 'dataDir'>, name?: string): RunnerMachine {
  const file = fileIn(host)
  const kept = keptIn(file)
  const machine = {
    id: /^[A-Za-z0-9_-]{8,64}$/.test(kept.id ?? '') ? kept.id! : `m-${randomBytes(12).toString('hex')}`,
    name: runnerName(name || kept.name || hostname() || NAMELESS),
  }
  if (machine.id !== kept.id || machine.name !== kept.name) {
    mkdirSync(dirname(file), { recursive: true })
    replaceFile(file, JSON.stringify(machine, null, 2))
  }
  return machine
}

/** Whether this machine was ever to run actions. */
export function wasRunner(host: Pick<RunnerHost, 'dataDir'>): boolean {
  return existsSync(fileIn(host))
}

export function runnerMachine(name?: string): RunnerMachine {
  return machineOf(runnerHost(), name)
}

const fileIn = (host: Pick<RunnerHost, 'dataDir'>) => join(host.dataDir(), 'runner', 'machine.json')

function keptIn(file: string): Partial<RunnerMachine> {
  const { id, name } = readFields(file)
  return { ...(typeof id === 'string' && { id }), ...(typeof name === 'string' && { name }) }
}

/** A name that definitions can give in `runs-on`. */
export function runnerName(text: string): string {
  const cleaned = text
    .replace(/[^A-Za-z0-9._-]+/g, '-')
    .replace(/^[^A-Za-z0-9]+/, '')
    .slice(0, 63)
  return cleaned || NAMELESS
}

/** What a person must know before this machine becomes a runner. */
export function runnerWarning(place: RunnerPlace): string {
  const pushers =
    'team' in place ? "anyone who can push to this team's projects" : 'anyone who can push to this project'
  return `${pushers} can make a step run here, with your rights on this computer, and nothing contains it; a run someone else set off waits until the team's owner or an admin approves what it runs.`
}

/** Has the cloud offer a place's runs to this machine; a one-time code from the website stands for the person's yes. */
export async function registerRunner(
  host: RunnerHost,
  place: RunnerPlace,
  name?: string,
  enroll?: string,
): Promise<CloudAnswer> {
  const machine = machineOf(host, name)
  const body = { ...place, machine: machine.id, name: machine.name, ...(enroll && { enroll }) }
  const answer = await askAccount(host, '/api/runners/register', body)
  // Where another machine has the name, this one gets a number behind it: actions that name the other are not for it.
  const { name: called } = answer.ok && words(answer.name) ? machineOf(host, words(answer.name)) : machine
  return { ...answer, machine: machine.id, name: called, warning: runnerWarning(place) }
}

export function unregisterRunner(host: RunnerHost, place: RunnerPlace): Promise<CloudAnswer> {
  return askAccount(host, '/api/runners/unregister', { ...place, machine: machineOf(host).id })
}

/** The machines that run a place's actions, and this machine's id among or beside them. */
export async function listRunners(host: RunnerHost, place: RunnerPlace): Promise<CloudAnswer> {
  const answer = await askAccount(host, `/api/runners?${placeQuery(place)}`)
  return { ...answer, machine: machineOf(host).id }
}

/** Whether a list of runners has this machine. */
export function isListed(list: CloudAnswer): boolean {
  const runners: unknown[] = Array.isArray(list.runners) ? list.runners : []
  return runners.some(runner => (runner as { machine?: unknown } | null)?.machine === list.machine)
}
