import { plainDeep } from '../../base/plain-text.ts'
import type { Refused } from '../../base/refused.ts'
import { machineId } from '../../install/machine-id.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { asFields } from '../cloud/json-of.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { askService, findService } from '../service-calls/service-file.ts'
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
export type Presence = { ok: true; running: boolean; machines: PresenceMachine[] } | Refused

/** Who works in a project now. The background service hears it; without one, nobody is known. */
export async function projectPresence(folder: string): Promise<Presence> {
  const project = tagsRoot(folder, "presence is a hosted project's: push it first (`quarn push`)")
  if (!project.ok) return project
  const service = await findService(vaultHost().userDataDir()).catch(() => null)
  if (!service) return { ok: true, running: false, machines: [] }
  if ((await projectSwarmRule(project.id)) === 'off') return { ok: true, running: true, machines: [] }
  const answer = await askService(service.file, 'GET', `/v1/presence?path=${encodeURIComponent(project.root)}`)
  const { machines } = asFields(answer?.json)
  const heard = plainDeep(Array.isArray(machines) ? (machines as PresenceMachine[]) : [])
  const here = machineId()
  return { ok: true, running: true, machines: heard.map(one => ({ ...one, mine: one.machine === here })) }
}
