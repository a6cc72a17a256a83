import { asFields, asList } from '../../base/json-of.ts'
import { plainDeep } from '../../base/plain-text.ts'
import type { Refused } from '../../base/refused.ts'
import { machineId } from '../../install/machine-id.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { askService, findService } from '../service-calls/ask-service.ts'
import { projectSwarmRule } from './team-rules.ts'

/** An agent's session as its machine says it. */
export type PresenceSession = {
  session: string
  key?: string
  name?: string
  model?: string
  client: string
  status: string
  at: number
  number?: number
  branch?: { id: string; name: string } | null
  editing?: string[]
  reading?: string[]
  work?: unknown
}
/** A computer with agents at work in the project; `mine` for this one. */
export type PresenceMachine = { machine: string; name?: string; sessions: PresenceSession[]; mine: boolean }
type Presence = { ok: true; running: boolean; machines: PresenceMachine[] } | Refused

/** Who works in a project now. The background service hears it; without one, nobody is known. */
export async function projectPresence(folder: string): Promise<Presence> {
  const project = tagsRoot(folder, "presence is a hosted project's: push it first (`quarn push`)")
  if (!project.ok) return project
  const service = await findService(vaultHost().userDataDir()).catch(() => null)
  if (!service) return { ok: true, running: false, machines: [] }
  if ((await projectSwarmRule(project.id)) === 'off') return { ok: true, running: true, machines: [] }
  const answer = await askService(service.file, 'GET', `/v1/presence?path=${encodeURIComponent(project.root)}`)
  const { machines } = asFields(answer?.json)
  const heard = plainDeep(asList(machines).map(heardMachine))
  const here = machineId()
  return { ok: true, running: true, machines: heard.map(one => ({ ...one, mine: one.machine === here })) }
}

/** The vault passes on what a machine says as it came: one that says nonsense must not hide the others. */
function heardMachine(said: unknown): Omit<PresenceMachine, 'mine'> {
  const { machine, name, sessions } = asFields(said)
  return {
    machine: String(machine),
    ...(typeof name === 'string' && { name }),
    sessions: asList(sessions).map(session => {
      const { editing, reading, ...rest } = asFields(session)
      return { ...rest, ...pathsIn('editing', editing), ...pathsIn('reading', reading) } as PresenceSession
    }),
  }
}

function pathsIn(what: 'editing' | 'reading', paths: unknown): { [what: string]: string[] } {
  return Array.isArray(paths) ? { [what]: paths.filter(path => typeof path === 'string') } : {}
}
