/*
 * Makes this machine a runner for a project or a team, ends that again, tells who the runners are,
 * or carries out a single waiting run. The place is worked out first and handed to the function of
 * the verb; `run` goes its own way, as its last word is an action. Starting gives a loop, which
 * stays open until it is stopped, is then closed and waited for, and its result is told after
 * that.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { Command } from 'commander'
import { asFields, asList } from '../../src/base/json-of.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import { LOCAL_CLOUD } from '../../src/install/local-cloud-address.ts'
import { RUNNER_NEEDS_APP } from '../../src/vault/actions/runner.ts'
import type { RunnerLoop } from '../../src/vault/actions/runner-loop.ts'
import { projectRunsAll, type RunRow } from '../../src/vault/actions/runs.ts'
import { runnerRunOne, runnerStart, runnerStatus, runnerStop } from '../../src/vault/index.ts'
import { accountOf } from '../account.ts'
import { advise, answer, meanwhile, refuse, refuseCall, shown } from '../answer.ts'
import { usesLocalCloud } from '../local-cloud.ts'
import { atPlace, inActionProject } from '../project-named.ts'
import { whenStopped } from '../when-stopped.ts'

/**
 * In milliseconds: a loop that ends within this time after its closing ends without a word about a
 * run still going.
 */
const SOON_MS = 200

type Options = {
  team?: string
  name?: string
  enroll?: string
  once?: true
  hold?: true
  listen: boolean
  branch?: string
}

export function runner(command: Command): void {
  command
    .usage('start|stop|status [project] [options]\n       quarn runner run [project] <action> [options]')
    .argument('<verb>')
    .argument('[words...]')
    .option('--team <id>', 'every project of a team, in place of one project')
    .option('--name <name>', 'with start: what actions call this machine')
    .option('--enroll <code>', 'with start: a one-time code of the website, for a machine without the application')
    .option('--once', 'with start: only the runs that wait now')
    .option('--no-listen', 'with start: only enter this machine among the runners, and take no run yet')
    .option('--branch <name>', 'with run: the branch, when the action waits on several')
    .option('--hold', 'with start: also whenever `quarn start` or the application runs')
    .addHelpText(
      'after',
      `
A runner carries out the actions of a project, or of all projects of a team, on this machine, until you stop it. "run"
carries out one action that waits, and no other.

Examples:
  quarn runner start plans --name build-box
  quarn runner run plans build`,
    )
    .action((verb: string, words: string[], options: Options) => {
      // The last word is the action and those before it name the project: `run plans build` gives
      // `build` and `['plans']`. A team is refused, as one run belongs to one project.
      if (verb === 'run') {
        const name = words.at(-1)
        if (name === undefined || options.team !== undefined) return refuseCall('run which action of which project?')
        return inActionProject(words.slice(0, -1), project => runNamed(project, name, options))
      }
      const work = { start, stop, status }[verb]
      if (!work) return refuseCall(`start, stop, status or run? Not ${shown(verb)}`)
      return atPlace(words, options.team, place => work(place, options))
    })
}

/**
 * Taken from `runnerStart`, so that the verbs here follow whatever that function accepts as a
 * place.
 */
type Place = Parameters<typeof runnerStart>[0]

async function start(place: Place, { name, enroll, once, hold, listen }: Options): Promise<void> {
  const started = await runnerStart(place, { name, enroll, once, hold, listen, say: line => meanwhile(line) })
  // The loop is a live object and no part of the answer, so it is split off before the rest is
  // printed.
  const { loop, ...said } = started
  // No loop comes in two cases: the start failed, or it went well but nothing listens, as with
  // --no-listen. `answer` gets both, and its words are for the second.
  if (!started.ok || !loop) {
    answer(said, () => `${shown(String(said.name))} is among the runners, and takes runs once it is started`)
    if (said.error === RUNNER_NEEDS_APP) await adviseCode(place)
    return
  }
  advise(`${shown(String(started.name))} is a runner now: ${started.warning}`)
  // With --once nobody has to end it: `endOf` waits until the loop is idle and closes it.
  if (!once) {
    advise('Ctrl+C ends it')
    await untilStopped(loop)
  }
  // `ran` and `left` are read after this, since a run that is still going would be missing from
  // them.
  await endOf(loop, once)
  // Whoever listens for longer hears of runs that others have carried out since.
  const left = once ? [...loop.left] : []
  answer({ ...said, ok: true, ran: loop.ran, left: Object.fromEntries(left) }, () => [
    loop.ran.length === 0 ? 'no run was carried out' : undefined,
    ...left.map(([action, why]) => `  ${shown(action)} waits: ${shown(why)}`),
  ])
}

/** Carries out the one run of an action that waits, on a machine whose person said yes to that. */
async function runNamed(project: string, action: string, { branch, name, enroll }: Options): Promise<void> {
  // Enters the machine among the runners without listening, so that no loop takes other runs while
  // the chosen one is carried out.
  const entered = await runnerStart({ project }, { name, enroll, listen: false })
  if (!entered.ok) {
    answer(entered, () => [])
    if (entered.error === RUNNER_NEEDS_APP) await adviseCode({ project })
    return
  }
  const all = await projectRunsAll(project)
  if (!all.ok) return answer(all, () => [])
  const isMeant = (row: RunRow) => row.action === action && (!branch || row.branch_name === branch)
  // Exactly one run may remain. With `build` offered on `main` and `draft`, `more` holds one row
  // and the call is refused; `--branch draft` leaves a single row.
  const [run, ...more] = all.runs.filter(row => row.state === 'offered' && isMeant(row))
  if (!run) return refuse(`no run of ${shown(action)} waits: \`quarn runs\` lists them`)
  if (more.length > 0) {
    const branches = [run, ...more].map(row => shown(row.branch_name ?? row.branch)).join(', ')
    return refuse(`${shown(action)} waits on several branches: say one with --branch (${branches})`)
  }
  // The branch goes in as the row's `branch`, while the person chose by `branch_name`.
  const ran = await runnerRunOne(all.project, action, run.branch, line => meanwhile(line))
  if (!ran.ran) return refuse(`not carried out: ${ran.why}`)
  // An outcome of `nothing` counts as success beside `ok`. Any other turns the answer into a
  // failure, with the run's own reason first and this sentence where it gave none.
  const failed = ran.outcome === 'ok' || ran.outcome === 'nothing' ? undefined : `the run ended as ${ran.outcome}`
  answer(failed ? { ...ran, ok: false, error: ran.why ?? failed } : { ...ran, ok: true }, () => [])
}

/** The whole command with a one-time code. The cloud on this machine has no website: a program of it makes codes. */
async function adviseCode(place: Place): Promise<void> {
  // Both names are quoted for a shell, because the advice is meant to be pasted.
  const where = place.team === undefined ? shellWord(place.project ?? '') : `--team ${shellWord(place.team)}`
  const account = usesLocalCloud() ? await accountOf() : undefined
  // With the local cloud and a known account, the code is a command substitution that the shell
  // fills in when the line is run. Otherwise a placeholder is shown.
  const code = account?.ok ? `$(node ${shellWord(LOCAL_CLOUD)} enroll ${shellWord(account.email)})` : '<code>'
  advise(`  quarn runner start ${where} --enroll ${code}`)
}

/** Waits for Ctrl+C, or for the machine being switched off elsewhere. The sockets alone would not keep it waiting. */
async function untilStopped(loop: RunnerLoop): Promise<void> {
  // An empty timer keeps the process alive while the promises below are pending. It has to be
  // cleared, or the process would not end by itself.
  const stay = setInterval(() => {}, 60_000)
  await Promise.race([new Promise(whenStopped), loop.closed])
  clearInterval(stay)
}

async function endOf(loop: RunnerLoop, once: true | undefined): Promise<void> {
  // Closing comes after the waiting runs here; without --once the loop is closed right away.
  if (once) await loop.idle()
  loop.close()
  const ended = loop.idle()
  // The race gives `busy`, which is true, when 200 ms pass before the loop is idle. Then a second
  // Ctrl+C gets a meaning: it leaves with code 1.
  if (await Promise.race([ended, wait(SOON_MS, 'busy')])) {
    advise('the run that is going ends first; Ctrl+C ends it at once')
    // In order, as its step has started programs of its own.
    whenStopped(() => process.exit(1))
  }
  await ended
}

async function stop(place: Place): Promise<void> {
  answer(await runnerStop(place), () => 'this machine runs none of its actions any more')
}

async function status(place: Place): Promise<void> {
  answer(await runnerStatus(place), ({ runners, here, machine }) => [
    here ? 'this machine is one of its runners' : 'this machine is none of its runners',
    ...asList(runners).map(one => runnerLine(asFields(one), machine)),
  ])
}

/** The cloud's own record of a machine, whose fields this tool does not choose. */
function runnerLine({ name, owner, machine }: Record<string, unknown>, here: unknown): string {
  // Parts that do not apply are false or empty and drop out, and with none left the brackets go
  // too. An owned entry for this machine gets both notes, joined by a comma.
  const notes = [owner && `of ${shown(String(owner))}`, machine === here && 'this machine'].filter(Boolean).join(', ')
  return `  ${shown(String(name ?? machine))}${notes ? `  (${notes})` : ''}`
}
