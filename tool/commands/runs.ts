import type { Command } from 'commander'
import { plainText } from '../../src/base/plain-text.ts'
import { isGoing, type RunRow } from '../../src/vault/actions/runs.ts'
import { projectRunLog, projectRunsAll } from '../../src/vault/index.ts'
import { advise, answer, refuseCall, shown } from '../answers/answer.ts'
import { localTime } from '../answers/local-time.ts'
import { cutAtVerb, inActionProject } from '../asked/action-place.ts'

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
      return inActionProject(place, project =>
        verb ? log(project, Number(rest[0]?.replace(/^#/, '')), options) : list(project),
      )
    })
}

async function list(project: string): Promise<void> {
  const all = await projectRunsAll(project)
  answer(all, ({ runs }) => (runs.length === 0 ? 'no run yet' : runs.map(runLine)))
  if (!all.ok) return
  if (all.history_error) advise(`earlier runs are missing here: ${all.history_error}`)
  if (all.live_error)
    advise(`what runs now may be missing here (the list is behind by ${all.behind}): ${all.live_error}`)
}

function runLine(row: RunRow): string {
  const { action, branch, branch_name, run, state, machine, seconds, why, queued_at } = row
  const needed = (row.approval as { needed?: unknown } | undefined)?.needed !== false
  const notes = [
    machine && (isGoing(row) ? `on ${shown(machine)}` : `by ${shown(machine)}`),
    seconds !== null && seconds !== undefined && `${seconds} s`,
    why && shown(why),
    row.approval && needed && `waits for approval: \`quarn actions approve ${action}\``,
  ].filter(Boolean)
  const when = queued_at === undefined ? '' : localTime(queued_at * 1000)
  const place = `${shown(action)} on ${shown(branch_name ?? branch)}`
  return `${(run === undefined ? '' : `#${run}`).padEnd(5)} ${when.padEnd(16)}  ${state.padEnd(7)}  ${place}${notes.length > 0 ? `  (${notes.join(', ')})` : ''}`
}

async function log(project: string, number: number, options: Options): Promise<void> {
  const read = await projectRunLog(project, number, options)
  // The colours and progress of the programs that wrote it are no part of what a person reads.
  answer(read, ({ log }) => (process.stdout.isTTY ? plainText(log) : log).trimEnd())
}
