import type { AgentSession } from '../agents/agent-event.ts'
import { accountInForce } from '../cloud/credential.ts'
import type { CommandCalls } from './command-calls.ts'
import type { AgentsHeard } from './hook-calls.ts'
import type { HeldProject, RunningService } from './service-host.ts'
import type { PushLine } from './service-push.ts'

/** What `GET /v1/status` tells of the running service. */
export type ServiceStatus = {
  ok: true
  pid: number
  startedAt: number
  port: number
  /** Whose news it hears. */
  account: string
  build?: string
  kelm?: string | null
  /** How many reads of tags were answered from a journal. */
  sinceAnswered: number
  hooks: number
  hookChars: number
  /** How many hook answers read the news. */
  sinceAsks: number
  sessions: AgentSession[]
  projects: ProjectStatus[]
  pushing: number
  pushed: number
  calls: ReturnType<CommandCalls['counts']>
}

type ProjectStatus = Pick<HeldProject, 'since' | 'rings' | 'last'> & {
  name: string
  path: string
  repository: string
  /** Whether its socket is open. */
  open: boolean
  /** Tag calls that wait to be sent. */
  queued: number
  /** How many batches of them were sent on either way. */
  sent: { socket: number; http: number }
}

type Told = { startedAt: number; port: number; sinceAnswered: number; agents: AgentsHeard }

export function serviceStatusOf(
  { host, projects }: RunningService,
  pushes: PushLine,
  calls: CommandCalls,
  { agents, ...told }: Told,
): ServiceStatus {
  return {
    ok: true,
    pid: process.pid,
    ...told,
    account: accountInForce(),
    ...host.stamp?.(),
    ...agents,
    sinceAsks: host.hookAsks?.() ?? 0,
    projects: [...projects.values()].map(projectStatus),
    pushing: pushes.running,
    pushed: pushes.made,
    calls: calls.counts(),
  }
}

function projectStatus({ p, since, rings, last, bell }: HeldProject): ProjectStatus {
  const { name, path, repository } = p
  const [queued, sent] = [bell.pending?.() ?? 0, bell.sent?.() ?? { socket: 0, http: 0 }]
  return { name, path, repository, open: bell.open, since, rings, last, queued, sent }
}
