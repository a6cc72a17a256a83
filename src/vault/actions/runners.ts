import { askAccount, type CloudAnswer } from './runner-cloud.ts'
import type { RunnerHost } from './runner-host.ts'
import { machineOf } from './runner-machine.ts'
import { placeQuery, type RunnerPlace } from './runner-place.ts'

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
  return { ...answer, machine: machine.id, name: machine.name, warning: runnerWarning(place) }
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
