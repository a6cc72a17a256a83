import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { paced } from '../../base/pace.ts'
import { plainLine, visibleText } from '../../base/plain-text.ts'
import type { EngineRun } from '../engine/engine-run.ts'
import { kelm } from '../engine/kelm.ts'
import { kelmRows } from '../engine/output/output-lines.ts'
import { verbIndex } from '../engine/verbs.ts'
import { fileAtRevisionQuiet } from '../history/files-at-saves/file-at-revision.ts'
import { readPosition } from '../history/position.ts'
import { readSaves } from '../history/read-saves.ts'
import { versionDiffQuiet } from '../history/version-diff.ts'
import { projectTeamOf } from '../projects/hosted-project.ts'
import { parseAction } from '../rules/action-definition.ts'
import { ACTIONS_DIR } from '../rules/action-types.ts'
import { projectActionsList } from './action-files.ts'
import { runnerHost } from './runner-host.ts'
import { isListed, listRunners, wasRunner } from './runner-machine.ts'
import { heldPlaces, type RunnerPlace, runnerKey, runProjectOf } from './runner-place.ts'

/** A push waits no longer for the person; it holds up the saves of its project meanwhile. */
const ANSWER_MS = 60_000
const SHOWN = 8

type ActionFile = { path: string; text: string | undefined }
type Question = { text: string; detail: string; yes: string }

let dialog: ((question: Question, root: string) => Promise<boolean>) | undefined
const asking = new Set<string>()
/** What the person allowed while this process has run. */
const allowed = new Set<string>()

/**
 * Only the desktop application asks: a script in its page could have written what is sent. The background service, which
 * sends what waits, answers for the person.
 */
export function setActionsConsent(ask: typeof dialog): void {
  dialog = ask
}

/** Stops a push that brings new or changed actions to the cloud which has this machine run them, unless the person agrees. */
export async function needActionsAllowed(push: EngineRun): Promise<void> {
  if (!dialog || !wasRunner(runnerHost())) return
  const { root } = push
  const keyOf = ({ path, text }: ActionFile) => JSON.stringify([root, path, text])
  const news = (await actionsToSend(push)).filter(file => !allowed.has(keyOf(file)))
  if (news.length === 0 || !(await runsActionsOf(root))) return
  const agrees = async () => {
    asking.add(root)
    const yes = await dialog!(questionOf(root, news), root).finally(() => asking.delete(root))
    if (yes) for (const file of news) allowed.add(keyOf(file))
    return yes
  }
  const agreed = !asking.has(root) && (await Promise.race([agrees(), wait(paced(ANSWER_MS), false, { ref: false })]))
  if (!agreed) throw new Error('not sent: you did not allow the actions that this computer would run')
}

async function runsActionsOf(root: string): Promise<boolean> {
  const host = runnerHost()
  const held = heldPlaces(host.dataDir())
  const project = runProjectOf(root)
  // Which team a new project will belong to is not known here.
  if (project === null) return held.some(place => 'team' in place)
  const team = await projectTeamOf(project)
  const places: RunnerPlace[] = [{ project }, ...(team ? [{ team }] : [])]
  const keys = new Set(held.map(runnerKey))
  if (places.some(place => keys.has(runnerKey(place)))) return true
  const lists = await Promise.all(places.map(place => listRunners(host, place)))
  return lists.some(isListed)
}

/** The files of actions that differ from the cloud's, as the newest save of the branch that is sent has them. */
async function actionsToSend(push: EngineRun): Promise<ActionFile[]> {
  const { root } = push
  const position = await readPosition(root)
  const { tip, branchName = '' } = (push.verb === 'branch' ? await namedBranch(push) : position) ?? {}
  if (!position || !tip) return []
  // A new branch mostly brings the actions that are there.
  const there = (await newestThere(root, branchName)) ?? (await newestThere(root, 'main'))
  if (tip === there) return []
  const diff = there ? await versionDiffQuiet(root, there, tip) : undefined
  const paths = diff?.ok
    ? diff.files.filter(({ change }) => change !== 'D').map(({ path }) => path)
    : projectActionsList(root).actions.map(({ file }) => file)
  const files = paths.filter(path => path.startsWith(`${ACTIONS_DIR}/`))
  return Promise.all(
    files.map(async path => {
      const saved = await fileAtRevisionQuiet(root, join(root, path), tip)
      return { path, text: saved.ok ? readFileSync(saved.path, 'utf8') : undefined }
    }),
  )
}

/** Where a branch stands that is sent by its name or id, which need not be the copy's. */
async function namedBranch({ root, args }: EngineRun): Promise<{ tip: string; branchName: string } | undefined> {
  const asked = args[verbIndex(args) + 2]
  const { out } = await kelm(root, ['--json', 'branch', 'list'], { offline: true })
  const branches = kelmRows<{ id: string; name: string; latest: string }>(out, 'branchListEntry')
  const branch = branches.find(({ id }) => id === asked) ?? branches.find(({ name }) => name === asked)
  return branch && { tip: branch.latest, branchName: branch.name }
}

/** The newest save that the cloud has of a branch, by its own word: the history here may be of somebody's making. */
async function newestThere(root: string, branch: string): Promise<string | undefined> {
  const { ok, rows, out } = await readSaves(root, { count: 1, branch, remote: true }, { offline: false })
  // The push would fail for the same reason.
  if (!ok) throw new Error(out.trim())
  return rows[0]?.signature
}

function questionOf(root: string, files: ActionFile[]): Question {
  const lines = files.map(({ path, text }) => {
    const command = path.endsWith('.yml') ? firstCommand(text) : null
    return `${plainLine(basename(path))}${command ? `: ${command}` : ''}`
  })
  const more = lines.length > SHOWN ? [`and ${lines.length - SHOWN} more`] : []
  return {
    text: `Send new or changed actions of ${plainLine(basename(root))}?`,
    detail: `${[...lines.slice(0, SHOWN), ...more].join('\n')}\n\nThis computer runs them once they are sent, with what your account may do. If you did not just write them, choose Cancel.`,
    yes: 'Send',
  }
}

/** The most characters of a command that the box shows. */
const COMMAND_SHOWN = 200

/** What a box says that asks before an action is started, or saved with a script that its next run starts. */
export function actionAskBox(
  verb: 'start' | 'save',
  project: string,
  action: string,
  command?: string | null,
  script = '',
): { text: string; detail: string; yes: string } {
  const starts = verb === 'start'
  const first = command ? `Its first command: ${command}` : 'It names no command Velloran could read.'
  const caution = starts
    ? 'It runs with what your account may do. If you did not just ask for this, choose Cancel.'
    : 'The next run starts what this script says. If you did not just write it, choose Cancel.'
  return {
    text: starts
      ? `Run the action ${action} in ${project} now?`
      : `Save the action ${action} in ${project} with its script ${script}?`,
    detail: `${first}\n\n${caution}`,
    yes: starts ? 'Run' : 'Save',
  }
}

/** The first command of a definition, cut to what the box shows. */
export function firstCommand(text: unknown): string | null {
  const written = typeof text === 'string' ? text : ''
  const command = visibleText(definedCommand(written) ?? commandWritten(written) ?? '')
  if (command === '') return null
  return command.length > COMMAND_SHOWN ? `${command.slice(0, COMMAND_SHOWN)}...` : command
}

/** What a valid definition runs first: a line that only looks like a step, as in its title, is none. */
function definedCommand(text: string): string | undefined {
  const parsed = parseAction(text, 'action.yml')
  return parsed.ok ? parsed.def.steps[0]?.run.trim().split('\n')[0]?.trim() : undefined
}

/** The same found without reading the YAML, so that a broken definition shows it too. */
function commandWritten(text: string): string | undefined {
  const lines = text.split(/\r?\n/)
  for (const [at, line] of lines.entries()) {
    const written = /^\s*(?:-\s+)?run:(.*)$/.exec(line)?.[1]?.trim()
    if (written === undefined) continue
    const isBlock = /^[|>][+-]?$/.test(written)
    const command = isBlock ? (lines.slice(at + 1).find(next => next.trim() !== '') ?? '').trim() : written
    const bare = /^(["'])(.*)\1$/.exec(command)?.[2] ?? command
    if (bare !== '') return bare
  }
  return undefined
}
