import { randomBytes } from 'node:crypto'
import { existsSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { writeFileAtomic } from '../../base/replace-file.ts'
import { messageOf } from '../../base/texts.ts'
import { pathKey } from '../../install/path-key.ts'
import { vaultHost } from '../../install/vault-host.ts'
import { setActionsConsent } from '../actions/ask-before-push.ts'
import { hookAnswer } from '../agents/hook-answer.ts'
import { hooksInstall, isCalledWith } from '../agents/hooks.ts'
import { hooksState, saveHooksState } from '../agents/hooks-state.ts'
import { hookAskCount, hookRing } from '../agents/news-feed.ts'
import { joinServicePushing } from '../copy/transfer/await-our-push.ts'
import { keepPieceIndex } from '../downloads/piece-index.ts'
import { onMovedByService } from '../engine/copy-memos.ts'
import { projectLinks } from '../projects/project-links.ts'
import { setServiceIdentity } from '../projects/push-records.ts'
import { findService, forgetSilence, readServiceFile, serviceFileIn } from '../service-calls/ask-service.ts'
import { becomeServiceProcess } from '../service-calls/service-process.ts'
import { releaseStartLock, takeStartLock } from '../service-calls/service-start-lock.ts'
import { serviceClaim } from '../team/claims.ts'
import { holdBoardBell, myTeamIds, releaseBoardBell } from './board-bells.ts'
import { forgetMoved } from './changed-elsewhere.ts'
import { commandCalls } from './command-calls.ts'
import { projectAround, projectScan, serviceProjects, subprojectLists } from './heard-projects.ts'
import { agentsHeard } from './hook-calls.ts'
import { uiAsks } from './questions-in-app.ts'
import { checkClaims, claimCheckMs } from './renew-claims.ts'
import { engineStamp } from './service-age.ts'
import { openServiceBell } from './service-bell.ts'
import type { RunningService, ServiceHost } from './service-host.ts'
import { pushLine, resumePushes, servicePush, servicePushing, wasAskedToPush } from './service-push.ts'
import { eventStreams, type Served, serve } from './service-routes.ts'
import { type ServiceStatus, serviceStatusOf } from './service-status.ts'

const RESCAN_MS = 30_000
const TEAMS_MS = 300_000
const SERVICE_BEAT_MS = 20_000
/** How long open connections may hold up the end. */
const CLOSE_MS = 2000

export type ServiceHandle = {
  port: number
  token: string
  status(): ServiceStatus
  rescan(): void
  /** Settles when the service has stopped. */
  stopped: Promise<void>
  stop(): void
}

/** What only the command-line tool can tell the service. */
type ServiceOptions = Pick<ServiceHost, 'run' | 'engine' | 'startedWith' | 'identity' | 'identityWords'>

/** Makes this process the background service of this person's data folder. Throws when one runs, or is starting. */
export async function serviceRun(say: (line: string) => void, options: ServiceOptions = {}): Promise<ServiceHandle> {
  becomeServiceProcess()
  setServiceIdentity(options.identity)
  joinServicePushing(servicePushing)
  // What the application's page saved, and its person would not have sent, goes nowhere by itself either.
  setActionsConsent(async (_, root) => wasAskedToPush(root))
  const service = await runService({ ...vaultSide(), ...options, say })
  resumePushes()
  return service
}

const TEAMS_HOLDER = 'service:teams'

/** The vault, as the service works through it. */
function vaultSide(): Omit<ServiceHost, 'say'> {
  return {
    dataDir: () => vaultHost().userDataDir(),
    projects: serviceProjects,
    openBell: openServiceBell,
    teamBoards: myTeamIds,
    holdTeam: (team, onNews) => holdBoardBell(team, TEAMS_HOLDER, onNews),
    releaseTeam: team => releaseBoardBell(team, TEAMS_HOLDER),
    push: servicePush,
    stamp: engineStamp,
    moved(copy, what) {
      void forgetMoved(resolve(copy), what).catch(() => {})
      keepPieceIndex(copy)
    },
    onMoved: onMovedByService,
    ...serviceHooks(process.argv[1] ?? null),
    claim: serviceClaim,
    async subprojectsOf(copy) {
      const listed = await projectLinks(copy)
      return listed.ok ? listed.links.map(({ path, project }) => ({ path, project })) : null
    },
  }
}

/** What the background service needs to answer agents' hooks. `cliScript` is the tool's script that runs it. */
export function serviceHooks(cliScript: string | null) {
  return {
    hookAsks: hookAskCount,
    port: () => hooksState().port,
    onPort: (port: number) => followPort(port, cliScript),
    hookKey: () => hooksState().key,
    hook: hookAnswer,
    rang: hookRing,
    presenceOn: () => !hooksState().off,
  }
}

/** Hooks that call this service must find it at its new port; those of another data folder's service are not ours. */
function followPort(port: number, cliScript: string | null): void {
  const state = { ...hooksState(), port }
  saveHooksState(state)
  if (!state.off && isCalledWith(homedir(), state.key)) hooksInstall(cliScript, { port })
}

/** Runs the background service of a data folder in this process. Throws when one runs there, or is starting. */
export async function runService(given: ServiceHost): Promise<ServiceHandle> {
  // The build that runs is the one that was started, whatever is installed meanwhile.
  const stamp = given.stamp?.()
  const host = stamp ? { ...given, stamp: () => stamp } : given
  const folder = host.dataDir()
  const running = await findService(folder)
  if (running) {
    throw new Error(`the service is already running (process ${running.file.pid}, port ${running.file.port})`)
  }
  const lock = takeStartLock(folder)
  const token = randomBytes(32).toString('hex')
  const startedAt = Date.now()

  let stopping = false
  const streams = eventStreams()
  const subprojects = subprojectLists(host)
  const service: RunningService = {
    host,
    projects: new Map(),
    tell: streams.tell,
    projectAround: path => projectAround(service.projects, path),
    heardAt(path) {
      if (typeof path !== 'string' || path === '') return undefined
      const key = pathKey(path)
      // It may have been published a moment ago.
      if (!service.projects.has(key)) rescan()
      return service.projects.get(key)
    },
    subprojectsOf: subprojects.of,
    knownSubprojectsOf: subprojects.known,
  }
  const hearNoMoves = host.onMoved?.((path, what) => {
    streams.tell({ kind: 'moved', path, what, pid: process.pid, at: Date.now() })
  })
  const scan = projectScan(service, subprojects)
  const rescan = () => {
    if (!stopping) scan()
  }
  const boards = teamBoards(service)
  const pushes = pushLine(service)
  const calls = commandCalls(host)
  let sinceAnswered = 0
  let port = 0
  const status = () =>
    serviceStatusOf(service, pushes, calls, { startedAt, port, sinceAnswered, agents: agentsHeard(service) })

  let hasStopped = () => {}
  const stopped = new Promise<void>(resolve => {
    hasStopped = resolve
  })
  const timers: NodeJS.Timeout[] = []
  function stop(): void {
    if (stopping) return
    stopping = true
    for (const timer of timers) clearInterval(timer)
    boards.close()
    hearNoMoves?.()
    streams.end()
    for (const { bell } of service.projects.values()) bell.close()
    service.projects.clear()
    const announced = readServiceFile(folder)
    if (announced?.pid === process.pid && announced.token === token) rmSync(serviceFileIn(folder), { force: true })
    releaseStartLock(lock)
    void closed(server).then(() => {
      host.say('stopped')
      hasStopped()
    })
  }

  const served: Served = {
    ...{ service, token, streams, asks: uiAsks(), pushes, calls, status, rescan, stop },
    sinceAnswered: () => void sinceAnswered++,
  }
  const server = createServer((request, response) => {
    serve(served, request, response).catch(error => {
      host.say(`${request.method} ${request.url?.split('?', 1)[0]} failed: ${(error as Error).message}`)
      response.destroy()
    })
  })
  const announce = () => {
    writeFileAtomic(serviceFileIn(folder), JSON.stringify({ v: 1, pid: process.pid, port, token, startedAt, ...stamp }))
  }
  const wished = host.port?.() ?? 0
  try {
    port = await listen(server, wished)
    announce()
    forgetSilence()
  } catch (error) {
    server.close()
    releaseStartLock(lock)
    throw error
  }
  host.say(`listening on 127.0.0.1:${port}`)
  if (port !== wished) {
    try {
      host.onPort?.(port)
    } catch (error) {
      host.say(`AI agents were not told of this port: ${messageOf(error)}`)
    }
  }

  const lookAround = () => {
    if (!isAnnounced(folder, token)) return stop()
    // A damaged announcement leads nobody here.
    if (!readServiceFile(folder)) announce()
    rescan()
  }

  rescan()
  void boards.sweep()
  timers.push(
    // The one timer that keeps the process alive.
    setInterval(lookAround, host.rescanMs ?? RESCAN_MS),
    setInterval(() => void boards.sweep(), host.teamsMs ?? TEAMS_MS).unref(),
    setInterval(() => streams.tell({ kind: 'beat', at: Date.now() }), SERVICE_BEAT_MS).unref(),
    setInterval(() => checkClaims(service), claimCheckMs()).unref(),
  )
  return { port, token, status, rescan, stopped, stop }
}

/** Once its data folder is gone, or another service announced there, nobody can find this one any more, or stop it. */
function isAnnounced(folder: string, token: string): boolean {
  const announced = readServiceFile(folder)
  return announced ? announced.token === token : existsSync(serviceFileIn(folder))
}

/** Listens on the wished port, or on any when another program has it. */
function listen(server: Server, wished: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', error => (wished === 0 ? reject(error) : resolve(listen(server, 0))))
    server.listen(wished, '127.0.0.1', () => {
      server.removeAllListeners('error')
      server.on('error', () => {})
      resolve((server.address() as AddressInfo).port)
    })
  })
}

function closed(server: Server): Promise<void> {
  return new Promise(resolve => {
    setTimeout(() => {
      server.closeAllConnections()
      resolve()
    }, CLOSE_MS).unref()
    server.close(() => resolve())
    server.closeIdleConnections()
  })
}

/** The boards of the account's teams, as the service hears them. */
type TeamBoards = { sweep(): Promise<void>; close(): void }

function teamBoards({ host, tell }: RunningService): TeamBoards {
  const held = new Set<string>()
  let sweeping = false
  let closed = false

  function release(team: string): void {
    host.releaseTeam?.(team)
    held.delete(team)
  }

  function hold(team: string): void {
    held.add(team)
    host.holdTeam?.(team, news => {
      if (news.kind === 'threads' || news.kind === 'outbox') tell({ kind: 'ring', path: '', repository: '', news })
    })
    host.say(`hearing the board of team ${team}`)
  }

  return {
    async sweep() {
      if (!host.teamBoards || !host.holdTeam || sweeping || closed) return
      sweeping = true
      const teams = await host.teamBoards().catch(() => null)
      sweeping = false
      // Signed out or without the cloud, the teams are those of before.
      if (!teams || closed) return
      for (const team of [...held].filter(team => !teams.includes(team))) {
        release(team)
        host.say(`stopped hearing the board of team ${team}`)
      }
      for (const team of teams) if (!held.has(team)) hold(team)
    },
    close() {
      closed = true
      for (const team of [...held]) release(team)
    },
  }
}
