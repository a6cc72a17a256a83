import { isDeepStrictEqual } from 'node:util'
import type { Command } from 'commander'
import { recordsWith } from '../../src/base/json-of.ts'
import { plainText, visibleText } from '../../src/base/plain-text.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import type { ActionRow } from '../../src/vault/actions/action-files.ts'
import { seenOf, waitingRuns } from '../../src/vault/actions/runs.ts'
import { commandsOfRun } from '../../src/vault/actions/start-action.ts'
import { problemLine, projectActionApprove, projectActionStart, projectActionsList } from '../../src/vault/index.ts'
import { advise, answer, refuse, refuseCall, shown } from '../answer.ts'
import { agreed } from '../ask-person.ts'
import { namingProject } from '../name-project-in-advice.ts'
import { cutAtVerb, inActionProject, inProject } from '../project-named.ts'

/** Whoever set a secret chose what the steps find in it. */
type SecretSet = { name: string; set_by?: string }

type Options = { branch?: string; input?: Record<string, string>; yes?: true }

export function actions(command: Command): void {
  command
    .usage('[project] [check|run <name>|approve <name>] [options]')
    .argument('[words...]')
    .option('--branch <name>', 'with run and approve: the branch, when it is not main')
    .option('--input <name=value>', 'with run: an input of the action; say it again for more', inputOption)
    .option('-y, --yes', 'with approve: without asking')
    .addHelpText(
      'after',
      `
An action is a file in .velloran/actions. "check" tells what is wrong with them; "run" has a runner start one now;
"approve" lets other people's machines carry out a run that waits for it.

Examples:
  quarn actions
  quarn actions run build --input level=3`,
    )
    .action((words: string[], options: Options) => {
      const { place, verb, rest } = cutAtVerb(words, ['check', 'run', 'approve'])
      if (verb === undefined || verb === 'check') {
        if (rest.length > 0) return refuseCall('check tells of every action: it takes no name')
        return inProject(place, async ({ root }) => (verb ? check(root) : list(root)))
      }
      const [name, ...more] = rest
      if (name === undefined || more.length > 0) return refuseCall(`${verb} which action? Give one name`)
      return inActionProject(place, project => (verb === 'run' ? run : approve)(project, name, options))
    })
}

function inputOption(text: string, before: Record<string, string> = {}): Record<string, string> {
  const at = text.indexOf('=')
  return { ...before, [at < 0 ? text : text.slice(0, at)]: at < 0 ? '' : text.slice(at + 1) }
}

function list(root: string): void {
  const found = projectActionsList(root)
  answer(found, ({ actions, dir }) =>
    actions.length === 0 ? `no actions: each is a file ${dir}/<name>.yml` : actions.flatMap(actionLines),
  )
}

function actionLines(action: ActionRow): string[] {
  if (!action.ok) return problemLines(action)
  const title = action.title === action.name ? '' : `  ${shown(action.title)}`
  return [`${action.name}${title}`, `  ${shown(action.when)}  (runs on ${action.runsOn})`]
}

function problemLines(action: ActionRow): string[] {
  if (action.ok) return []
  return action.problems.map(problem => plainText(problemLine(shown(action.file), problem)).replaceAll('\n', ' '))
}

function check(root: string): void {
  const { actions } = projectActionsList(root)
  if (actions.length === 0) {
    list(root)
    return
  }
  const problems = actions.flatMap(problemLines)
  const checked = problems.length > 0 ? { ok: false, error: problems.join('\n'), actions } : { ok: true, actions }
  answer(checked, () => [
    ...actions.flatMap(action => (action.ok ? action.notes.map(note => `${shown(action.file)}: ${note}`) : [])),
    `${actions.length === 1 ? '1 action is' : `${actions.length} actions are`} right`,
  ])
}

async function run(project: string, name: string, { branch, input }: Options): Promise<void> {
  const started = await projectActionStart(project, name, { branch, inputs: input })
  answer(started, ({ run: number, state }) =>
    state === 'waiting'
      ? `${shown(name)} runs once the run before it has ended`
      : `${shown(name)}${typeof number === 'number' ? ` run ${number}` : ''} is offered to its runners, which ${namingProject('`quarn runner start` makes of machines: `quarn runs`')} tells how it goes`,
  )
  const isHere = !started.ok && projectActionsList(project).actions.some(action => action.ok && action.name === name)
  if (isHere) advise('  it runs as the cloud has it: `quarn commit` and `quarn push` send what is new in it')
}

/** Shows what will run before anybody's machine runs it, and approves that run and no other. */
async function approve(project: string, name: string, { branch, yes }: Options): Promise<void> {
  const waiting = await waitingRun(project, name, branch)
  if (!waiting) return
  const { row, inputs } = waiting
  const commands = await commandsOfRun(waiting.project, row)
  if (!commands.ok) return answer(commands, () => [])
  const place = shown(row.branch_name ?? row.branch)
  advise([`${shown(name)} run ${row.run} on ${place} runs:`, ...commands.steps.map(step => wholeText('$ ', step))])
  const given = Object.entries(inputs).map(([input, value]) => wholeText(`${input}=`, String(value)))
  if (given.length > 0) advise(['with the inputs:', ...given])
  if (commands.secrets.length > 0) {
    const setters = new Map(recordsWith<SecretSet>(waiting.secrets, 'name').map(({ name, set_by }) => [name, set_by]))
    const by = (secret: string) => (setters.get(secret) ? `${secret} (set by ${shown(setters.get(secret)!)})` : secret)
    advise(`its steps are given the secrets ${commands.secrets.map(by).join(', ')}, and may do as their values say`)
  }
  if (commands.script) {
    advise(
      `${commands.script} comes with save #${row.number}: \`quarn show ${shellWord(commands.script)} ${row.save?.slice(0, 12)}\``,
    )
  }
  if (!(await agreed("this lets it run on the machine of whoever takes it, with that person's rights", yes))) return
  // While the question stood, somebody can have set off another run for the same save.
  const now = await waitingRun(project, name, row.branch_name ?? branch)
  if (!now) return
  if (!isDeepStrictEqual(seenOf(now), seenOf(waiting)))
    return refuse(`another run of ${shown(name)} waits by now: look at that one first`)
  // A branch may be called "default", or like another one's id: only as the cloud names it, it is surely this one.
  const ofRun = { branch: decodeURIComponent(row.branch), save: row.save }
  const approved = await projectActionApprove(project, name, ofRun)
  answer(approved, () => `${shown(name)} run ${row.run} is approved`)
}

/** The one run of an action that waits for approval, and what its steps are given; refuses when there isn't one. */
async function waitingRun(project: string, name: string, branch: string | undefined) {
  const all = await waitingRuns(project, name, branch)
  if (!all.ok) return answer(all, () => [])
  const [waiting, ...more] = all.waiting
  if (!waiting) return refuse(`no run of ${shown(name)} waits for approval: \`quarn runs\` lists them`)
  const branches = all.waiting.map(({ row }) => shown(row.branch_name ?? row.branch)).join(', ')
  if (more.length > 0) return refuse(`${shown(name)} waits on several branches: say one with --branch (${branches})`)
  return { project: all.project, ...waiting }
}

/** A text as a step's shell will read it, all of it. */
function wholeText(before: string, text: string): string {
  return `  ${before}${visibleText(text).replaceAll('\n', '\n    ')}`
}
