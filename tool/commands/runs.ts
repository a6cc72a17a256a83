/*
 * Lists the runs of a project's actions, one row each with its state and what it waits for, or
 * prints the log of one run. For the list the runs are fetched first, then the machine each one
 * waits for is worked out, and the two are joined by position. Remarks on action files that cannot
 * run and on gaps in the list follow as advice, apart from the result.
 */
import type { Command } from 'commander'
import { plainText } from '../../src/base/plain-text.ts'
import { firstFew } from '../../src/base/texts.ts'
import { localTime } from '../../src/base/times.ts'
import { isGoing, type RunRow } from '../../src/vault/actions/runs.ts'
import { commandsOfRun } from '../../src/vault/actions/start-action.ts'
import { projectActionsList, projectRunLog, projectRunsAll } from '../../src/vault/index.ts'
import { advise, answer, refuseCall, rows, shown } from '../answer.ts'
import { cutAtVerb, inActionProject } from '../project-named.ts'

type Options = { action?: string; branch?: string }

export function runs(command: Command): void {
  command
    .usage('[project] [log <number>] [options]')
    .argument('[words...]')
    .option('--action <name>', 'with log: the action, when several have a run of that number')
    .option('--branch <name>', 'with log: the branch, when several have one')
    .addHelpText(
      'after',
      "\nExamples:\n  quarn runs           lists the runs of a project's actions\n  quarn runs log 3",
    )
    .action((words: string[], options: Options) => {
      const { place, verb, rest } = cutAtVerb(words, ['log'])
      if (verb && rest.length > 1) return refuseCall('one log at a time')
      // Both `3` and `#3` give the number 3, since the list prints runs with the sign.
      return inActionProject(place, project =>
        verb ? log(project, Number(rest[0]?.replace(/^#/, '')), options) : list(project),
      )
    })
}

async function list(project: string): Promise<void> {
  const all = await projectRunsAll(project)
  // `Promise.all` keeps the order of the runs, so `takers[at]` below belongs to the row at the
  // same index.
  const takers = all.ok ? await Promise.all(all.runs.map(row => takerOf(all.project, row))) : []
  answer(all, ({ runs }) => (runs.length === 0 ? 'no run yet' : rows(runs.map((row, at) => runLine(row, takers[at])))))
  // Read apart from the runs, so these files are named even when the runs could not be fetched.
  const wrong = projectActionsList(project).actions.flatMap(({ ok, file }) => (ok ? [] : shown(file)))
  if (wrong.length > 0) advise(`nothing runs ${firstFew(wrong)} as it is: \`quarn actions check\` tells why`)
  if (!all.ok) return
  if (all.history_error) advise(`earlier runs are missing here: ${all.history_error}`)
  if (all.live_error)
    advise(`what runs now may be missing here (the list is behind by ${all.behind}): ${all.live_error}`)
}

/** Whose machine an offered run waits for. */
async function takerOf(repository: string, row: RunRow): Promise<string | undefined> {
  // A run that still needs approval is left out, as its row already says what it waits for.
  if (row.state !== 'offered' || needsApproval(row)) return undefined
  const defined = await commandsOfRun(repository, row)
  if (!defined.ok) return undefined
  if (defined.runsOn === 'maker') return 'a machine of whoever pushed the save'
  return defined.runsOn === 'team' ? "any of the team's runners" : `the runner ${shown(defined.runsOn)}`
}

function needsApproval({ approval }: RunRow): boolean {
  // An approval counts as needed unless it says `needed: false`; a missing one does not.
  return !!approval && (approval as { needed?: unknown }).needed !== false
}

function runLine(row: RunRow, taker: string | undefined): string {
  const { action, branch, branch_name, run, state, machine, seconds, why, queued_at } = row
  // Each part is either text or something false that the filter drops. Seconds are compared with
  // null and undefined, so a run of 0 seconds still shows `0 s`.
  const notes = [
    machine && (isGoing(row) ? `on ${shown(machine)}` : `by ${shown(machine)}`),
    seconds !== null && seconds !== undefined && `${seconds} s`,
    why && shown(why),
    needsApproval(row) && `waits for approval: \`quarn actions approve ${action}\``,
    taker && `waits for ${taker}`,
  ].filter(Boolean)
  // `queued_at` is in seconds and is turned into milliseconds.
  const when = queued_at === undefined ? '' : localTime(queued_at * 1000)
  const place = `${shown(action)} on ${shown(branch_name ?? branch)}`
  // Columns are padded but not cut: run 3 becomes `#3` and three spaces, while a number of five
  // digits pushes the rest of its row to the right.
  return `${(run === undefined ? '' : `#${run}`).padEnd(5)} ${when.padEnd(16)}  ${state.padEnd(7)}  ${place}${notes.length > 0 ? `  (${notes.join(', ')})` : ''}`
}

async function log(project: string, number: number, options: Options): Promise<void> {
  const read = await projectRunLog(project, number, options)
  // The colours and progress of the programs that wrote it are no part of what a person reads.
  answer(read, ({ log }) => (process.stdout.isTTY ? plainText(log) : log).trimEnd())
}
