import type { AgentSession } from '../agents/agent-session.ts'
import type { RingNews, ServiceBell, ServiceHost, ServiceProject } from './service-host.ts'

/** A published project that the running service hears. */
export type HeldProject = {
  p: ServiceProject
  /** When the service began to hear it. */
  since: number
  /** How many pieces of news its bell has told. */
  rings: number
  last: Omit<RingNews, 'msg'> | null
  bell: ServiceBell
  /** Its cloud copy went, with which its socket ended for good. */
  isGone?: boolean
  /** Who works on it, as the vault last said; absent until it did. */
  presence?: PresenceRecord
}

export type PresenceRecord = { v: 1; kind: 'presence'; machines: Record<string, unknown>[] }

/** One line of the service's event stream. */
export type ServiceEvent =
  | {
      kind: 'hello'
      pid: number
      projects: { path: string; repository: string }[]
      build?: string
      kelm?: string | null
    }
  | { kind: 'ring'; path: string; repository: string; news: RingNews }
  | { kind: 'session'; session: AgentSession; ended: boolean }
  | { kind: 'ui'; id: string; ask: Record<string, unknown>; at: number }
  | { kind: 'moved'; path: string; what: string; pid: number; at: number }
  | { kind: 'beat'; at: number }
  /** Somebody stops the service. */
  | { kind: 'stopping' }

export type Subproject = { path: string; project: string }

/** What the parts of one running service share. State of a part's own lies in its file, by this record. */
export type RunningService = {
  host: ServiceHost
  /** By the `pathKey` of their folders. */
  projects: Map<string, HeldProject>
  /** Sends an event to every linked process. */
  tell(event: ServiceEvent): void
  /** The heard project that a folder is or lies in; the innermost one. */
  projectAround(folder: string): HeldProject | undefined
  /** The heard project that is exactly the folder a request names, also when it was published a moment ago. */
  heardAt(folder: unknown): HeldProject | undefined
  /** The subprojects linked into a heard copy, asked at most once a minute; null when they could not be listed. */
  subprojectsOf(root: string): Promise<Subproject[] | null>
  /** The same without asking: what is known by now. */
  knownSubprojectsOf(root: string): Subproject[]
}
