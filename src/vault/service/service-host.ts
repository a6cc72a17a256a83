import type { AgentSession, HookContext } from '../agents/agent-event.ts'
import type { BellMessage } from '../cloud/bell-connection.ts'
import type { HookAnswer } from '../plovertack/answer-form.ts'
import type { HookEvent } from '../plovertack/hook-event.ts'
import type { BuildStamp } from './service-age.ts'

/** One published project that the service hears. */
export type ServiceProject = {
  path: string
  name: string
  /** 32 lower-case hex digits. */
  repository: string
}

/** What a bell tells its holder. */
export type RingNews = {
  /** `open`, `outbox`, `tags`, `threads`, or the kind of any other message of the project's socket, passed on. */
  kind: string
  at: number
  /** Whether anything here changed or was sent. */
  applied?: boolean
  msg?: BellMessage
  error?: string
}

/** A session as a project's bell says it. */
export type SaidSession = AgentSession & {
  touched: string[]
  /** Folders whose files belong to subprojects. */
  skip?: string[]
  /** The folder that stands for the project, when it is not the project's own. */
  root?: string
  /** The copy that the session works in, when it is another one. */
  copy?: string
}

/** What a bell leaves out it can't say or do. */
export type ServiceBell = {
  readonly open: boolean
  /** Tag calls that wait in the project's spool. */
  pending?(): number
  sent?(): { socket: number; http: number }
  send?(): void
  tagsSince?(version: number): { version: number; since: number; changes: [string, unknown][] } | null
  presence?(sessions: SaidSession[]): Promise<void>
  close(): void
}

/** A command run for another process, with what it was checked by. */
export type ServiceCall = {
  argv: string[]
  cwd: string
  env: Record<string, string>
  /** The caller's vault data folder. */
  dataDir: string
  /** The engine program that the caller would run. */
  engine?: string
  /** The sign-in that the caller works as. */
  identity?: string
  build?: string
  kelm?: string | null
}
export type CallResult = { code: number; stdout: string; stderr: string }

/** How the service's push of one project ended. */
export type ServicePushed = { ok: boolean; outcome?: string; error?: string }

/** Everything the service works through. What a part leaves out the service does not do. */
export type ServiceHost = {
  dataDir(): string
  projects(): ServiceProject[]
  openBell(project: ServiceProject, news: (news: RingNews) => void): ServiceBell
  say(text: string): void
  hookAsks?(): number
  teamBoards?(): Promise<string[] | null>
  holdTeam?(team: string, news: (news: RingNews) => void): void
  releaseTeam?(team: string): void
  push?(root: string, askedAs?: string): Promise<ServicePushed>
  stamp?(): BuildStamp
  /** Ends the command when `gone` aborts: nobody waits for it any more. */
  run?(call: ServiceCall, gone: AbortSignal): Promise<CallResult>
  engine?(): string | null
  startedWith?: Record<string, string | undefined>
  identity?(): string
  identityWords?(): string
  port?(): number | null
  onPort?(port: number): void
  hookKey?(): string | null
  hook?(event: HookEvent & { client: string }, context: HookContext): Promise<HookAnswer>
  moved?(path: string, what: string): void
  /** Has this told of each copy that the service moved itself; answers what ends that. */
  onMoved?(tell: (path: string, what: string) => void): () => void
  rang?(root: string, rings: number): void
  claim?(root: string, ticket: string, agent: { client: string; session: string }, release: boolean): Promise<unknown>
  presenceOn?(): boolean
  subprojectsOf?(root: string): Promise<{ path: string; project: string }[] | null>
  rescanMs?: number
  teamsMs?: number
}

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
