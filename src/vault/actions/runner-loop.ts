import { isId } from '../../base/ids.ts'
import { words } from '../../base/json-of.ts'
import { type BellMessage, type Doorbell, GONE_MS, openDoorbell } from '../cloud/bell-connection.ts'
import { type RunResult, runOne } from './carry-out-run.ts'
import { whileAway } from './runner-cloud.ts'
import type { RunnerHost } from './runner-host.ts'
import { machineOf } from './runner-machine.ts'
import { projectRuns } from './runs.ts'

/** How often in a row a run is claimed whose branch moves on meanwhile. */
const MOST_IN_A_ROW = 5
const NOT_YOURS = 'not_yours'
/** Claims that come to nothing because another machine was faster, or the run is not this machine's. */
const PASSED_OVER = ['nothing', 'taken', NOT_YOURS]

export type RunnerLoop = {
  /** The runs carried out so far. */
  ran: (Extract<RunResult, { ran: true }> & { action: string })[]
  /** By their actions, why offered runs are not this machine's. */
  left: Map<string, string>
  /** Takes no new runs; those taken on go to their end. */
  close(): void
  /** Settles once it is closed, also when the machine was switched off from elsewhere. */
  closed: Promise<void>
  /** Settles when the first look at the projects is done and no run is queued or going. */
  idle(): Promise<void>
}

type Served = {
  projects: readonly string[]
  team?: ServedTeam
  /** Only the runs offered now. */
  once?: boolean
  /** Whether this machine is still to run anything: its person may have switched it off from elsewhere. */
  isOn?: () => Promise<boolean>
}

/** A team, and how its projects are found. */
export type ServedTeam = { id: string; projects(): Promise<string[]> }

type Wanted = { repository: string; action: string; branch: string }

/** Listens for the runs of some projects or of a team, and carries them out one at a time. */
export function runnerLoop(
  host: RunnerHost,
  { projects, team, once = false, isOn = async () => true }: Served,
): RunnerLoop {
  const machine = machineOf(host)
  const ran: RunnerLoop['ran'] = []
  const left: RunnerLoop['left'] = new Map()
  const queue: Wanted[] = []
  const bells: Doorbell[] = []
  let isClosed = false
  const wanted = () => !isClosed
  let noteClosed = () => {}
  const closed = new Promise<void>(resolve => {
    noteClosed = resolve
  })
  let pumping: Promise<void> | undefined

  function want(run: Wanted): void {
    const isQueued = queue.some(other => keyOf(other) === keyOf(run))
    if (isClosed || isQueued) return
    queue.push(run)
    pumping ??= pump()
  }

  async function pump(): Promise<void> {
    for (let run = queue.shift(); run; run = queue.shift()) {
      try {
        await carryOut(run)
      } catch (error) {
        host.say(`  ${run.action}: ${(error as Error).message}`)
      }
    }
    // At once: a run that is wanted a moment later begins anew.
    pumping = undefined
  }

  async function carryOut({ repository, action, branch }: Wanted): Promise<void> {
    if (!(await isOn())) {
      host.say('  this machine was switched off: it takes no more runs')
      queue.length = 0
      close()
      return
    }
    for (let attempt = 1; attempt <= MOST_IN_A_ROW; attempt++) {
      const result = await runOne(host, repository, action, branch, wanted)
      if (!result.ran) {
        if (result.code === NOT_YOURS) left.set(action, result.why)
        if (!PASSED_OVER.includes(result.code ?? '')) host.say(`  ${action}: not claimed (${result.why})`)
        return
      }
      ran.push({ ...result, action })
      host.say(resultLine(action, result))
      if (result.outcome !== 'stale') return
    }
  }

  async function sweep(repository: string): Promise<void> {
    const live = await whileAway(() => projectRuns(host, repository), wanted)
    if (!live.ok) {
      host.say(`  ${repository.slice(0, 8)}: its runs could not be read (${live.error})`)
      return
    }
    for (const { action, branch, current } of live.runs ?? []) {
      if (current?.state === 'offered') want({ repository, action, branch })
    }
  }

  /** The team's socket tells only of what is offered from now on. */
  async function sweepTeam(): Promise<void> {
    for (const repository of (await team?.projects()) ?? []) await sweep(repository)
  }

  /** A ring names the run that waits; what it doesn't say of the project is known by whose bell it is. */
  function heard({ kind, project, action, branch, state }: BellMessage, of?: string): void {
    const repository = of ?? project
    if (kind !== 'run' || !isId(repository) || !words(action) || !words(branch)) return
    if (state === undefined || state === 'offered' || of === undefined)
      want({ repository, action: String(action), branch: String(branch) })
  }

  function listen(repository: string): void {
    if (isClosed) return
    const bell = openDoorbell({
      url: asSocket(`${host.vaultHttps()}/v1/repositories/${repository}/doorbell`),
      token: () => host.vaultJwt(repository),
      forgetToken: () => host.forgetJwt(repository),
      wanted,
      onOpen: () => void sweep(repository),
      onMessage(message) {
        heard(message, repository)
        if (message.kind === 'gone') setTimeout(listen, GONE_MS, repository).unref()
      },
    })
    bells.push(bell)
  }

  if (!once) {
    projects.forEach(listen)
    if (team !== undefined) {
      const query = `team=${encodeURIComponent(team.id)}&machine=${machine.id}`
      bells.push(
        openDoorbell({
          url: asSocket(`${host.apiOrigin()}/api/runners/bell?${query}`),
          token: async () => host.session() || null,
          forgetToken: () => {},
          wanted,
          onOpen: () => void sweepTeam(),
          onMessage: message => heard(message),
        }),
      )
    }
  }
  const swept = Promise.all([...projects.map(sweep), sweepTeam()])

  function close(): void {
    isClosed = true
    for (const bell of bells) bell.close()
    noteClosed()
  }

  return {
    ran,
    left,
    close,
    closed,
    async idle() {
      await swept
      while (pumping) await pumping
    },
  }
}

function keyOf({ repository, action, branch }: Wanted): string {
  return [repository, action, branch].join('\n')
}

function resultLine(action: string, { run, outcome, why, made, seconds }: Extract<RunResult, { ran: true }>): string {
  const reason = why === undefined ? '' : ` (${why})`
  const saved = made === undefined ? '' : `, saved ${made.slice(0, 12)}`
  return `  ${action} run ${run}: ${outcome}${reason}${saved}, ${seconds} s`
}

function asSocket(address: string): string {
  return address.replace(/^http/, 'ws')
}
