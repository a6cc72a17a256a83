import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileSha256 } from '../../base/file-sha256.ts'
import { recordsWith } from '../../base/json-of.ts'
import { paced } from '../../base/pace.ts'
import { plainLine } from '../../base/plain-text.ts'
import { inRows, type Question } from '../../base/question.ts'
import { firstFew } from '../../base/texts.ts'
import type { EngineRun } from '../engine/engine-run.ts'
import { kelm } from '../engine/kelm.ts'
import { kelmRows } from '../engine/output/output-lines.ts'
import { verbIndex } from '../engine/verbs.ts'
import { fileAtRevisionQuiet } from '../history/files-at-saves/file-at-revision.ts'
import { readPosition } from '../history/position.ts'
import { readSaves } from '../history/read-saves.ts'
import { versionDiffQuiet } from '../history/version-diff.ts'
import { projectTeamOf } from '../projects/hosted-project.ts'
import { ACTION_EXT, ACTIONS_DIR } from '../rules/action-types.ts'
import { projectActionsList } from './action-files.ts'
import { notOfPage, writtenByPage } from './files-of-page.ts'
import { commandsIn } from './run-question.ts'
import { askAccount } from './runner-cloud.ts'
import { runnerHost } from './runner-host.ts'
import { listRunners, wasRunner } from './runner-machine.ts'
import { heldPlaces, type RunnerPlace, runnerKey, runProjectOf } from './runner-place.ts'

/** A push waits no longer for the person; it holds up the saves of its project meanwhile. */
const ANSWER_MS = 60_000
const FILES_SHOWN = 8
const ROWS_SHOWN = 35

/** A file that runs, as the save that is sent has it. `place` is a copy of it on this disk. */
type Runs = { path: string; place: string | undefined }

let dialog: ((question: Question, root: string) => Promise<boolean>) | undefined
const asking = new Set<string>()
/** What the person allowed, and what they refused, while this process has run. */
const allowed = new Set<string>()
const refused = new Set<string>()

/**
 * Only the desktop application asks: a script in its page could have written what is sent. The background service, which
 * sends what waits, answers for the person.
 */
export function setActionsConsent(ask: typeof dialog): void {
  dialog = ask
}

/** The person sends a project by hand: what they refused there before may be asked about once more. */
export function askAnew(root: string): void {
  for (const key of refused) if (isOf(root, key)) refused.delete(key)
}

/** Stops a push that brings something new to run to a cloud that has any computer run it, unless the person agrees. */
export async function needActionsAllowed(push: EngineRun): Promise<void> {
  if (!dialog) return
  const { root } = push
  const news = (await whatRuns(push)).filter(file => !allowed.has(keyOf(root, file)))
  if (news.length === 0) return
  const computers = await runnersOf(root)
  if (computers.length === 0) return
  const keys = news.map(file => keyOf(root, file))
  const agrees = async () => {
    asking.add(root)
    const yes = await dialog!(questionOf(root, news, computers), root).finally(() => asking.delete(root))
    for (const key of keys) (yes ? allowed : refused).add(key)
    if (yes) notOfPage(news.map(({ path }) => join(root, path)))
    return yes
  }
  const mayAsk = !asking.has(root) && !keys.every(key => refused.has(key))
  const agreed = mayAsk && (await Promise.race([agrees(), wait(paced(ANSWER_MS), false, { ref: false })]))
  if (!agreed) throw new Error('not sent: you did not allow the actions that come with it')
}

const keyOf = (root: string, { path, place }: Runs) => JSON.stringify([root, path, place && fileSha256(place)])
const isOf = (root: string, key: string) => key.startsWith(`[${JSON.stringify(root)},`)

/** What of the files that a push brings may run: those of actions, and what a page wrote for an action to start. */
async function whatRuns(push: EngineRun): Promise<Runs[]> {
  const { root } = push
  const position = await readPosition(root)
  const { tip, branchName = '' } = (push.verb === 'branch' ? await namedBranch(push) : position) ?? {}
  if (!position || !tip) return []
  // Most projects have none, and need not ask the cloud for that.
  if (!existsSync(join(root, ACTIONS_DIR)) && !wasRunner(runnerHost())) {
    const changed = position.remote ? await changedPaths(root, position.remote, tip) : []
    if (changed?.some(isAction) === false) return []
  }
  // A new branch mostly brings the actions that are there.
  const there = (await newestThere(root, branchName)) ?? (await newestThere(root, 'main'))
  if (tip === there) return []
  const { actions } = projectActionsList(root)
  const changed = (await changedPaths(root, there, tip)) ?? actions.map(({ file }) => file)
  const started = actions.flatMap(action => (action.ok ? action.definition.steps.map(({ run }) => run) : []))
  const mayStart = (path: string) => !DOCUMENT.test(path) || started.some(run => run.includes(basename(path)))
  const isOfPage = writtenByPage()
  const files = changed.filter(path => isAction(path) || (mayStart(path) && isOfPage(join(root, path))))
  return Promise.all(
    files.map(async path => {
      const saved = await fileAtRevisionQuiet(root, join(root, path), tip)
      return { path, place: saved.ok ? saved.path : undefined }
    }),
  )
}

/** Nothing starts them, unless an action names them. */
const DOCUMENT =
  /\.(?:txt|md|markdown|rst|tex|rtf|csv|tsv|html?|css|svg|png|jpe?g|gif|webp|pdf|docx?|xlsx?|pptx?|od[tsp])$/i

const isAction = (path: string) => path.startsWith(`${ACTIONS_DIR}/`)

/** Undefined where that can't be told, as from no save at all. */
async function changedPaths(root: string, from: string | undefined, to: string): Promise<string[] | undefined> {
  const diff = from ? await versionDiffQuiet(root, from, to) : undefined
  return diff?.ok ? diff.files.filter(({ change }) => change !== 'D').map(({ path }) => path) : undefined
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

/** The computers that would run it, as people know them. */
async function runnersOf(root: string): Promise<string[]> {
  const host = runnerHost()
  const places = await placesOf(root)
  const lists = await Promise.all(places.map(place => listRunners(host, place)))
  const names = lists.flatMap(({ runners, machine: here }) =>
    recordsWith<{ machine: string; name?: unknown }>(runners, 'machine').map(({ machine, name }) =>
      machine === here ? 'this computer' : plainLine(name) || machine,
    ),
  )
  // Whatever the cloud says, or does not: this one listens.
  const keys = new Set(heldPlaces(host.dataDir()).map(runnerKey))
  if (places.some(place => keys.has(runnerKey(place)))) names.unshift('this computer')
  return [...new Set(names)]
}

async function placesOf(root: string): Promise<RunnerPlace[]> {
  const project = runProjectOf(root)
  if (project !== null) {
    const team = await projectTeamOf(project)
    return [{ project }, ...(team ? [{ team }] : [])]
  }
  // Which team a new project will belong to is not known here.
  const { teams } = await askAccount(runnerHost(), '/api/teams')
  const held = heldPlaces(runnerHost().dataDir()).filter(place => 'team' in place)
  return [...held, ...recordsWith<{ id: string }>(teams, 'id').map(({ id }) => ({ team: id }))]
}

function questionOf(root: string, files: Runs[], computers: string[]): Question {
  const lines = files.map(({ path, place }) => {
    const commands = place && path.endsWith(ACTION_EXT) ? commandsIn(readFileSync(place, 'utf8')) : ''
    return `${plainLine(path.replace(`${ACTIONS_DIR}/`, ''))}${commands && `: ${commands}`}`
  })
  const more = lines.length > FILES_SHOWN ? [`and ${lines.length - FILES_SHOWN} more`] : []
  const shown = [...lines.slice(0, FILES_SHOWN), ...more].join('\n')
  const { seen, isWhole } = inRows(shown, ROWS_SHOWN)
  const cut = isWhole ? shown : `${seen.trimEnd()}...\nand more than can be shown here`
  const caution = 'with the rights of whoever switched that on. If you did not just write them, choose Cancel.'
  return {
    text: `Send new or changed actions of ${plainLine(basename(root))}?`,
    detail: `${cut}\n\nOnce they are sent, ${firstFew(computers)} can run them, ${caution}`,
    yes: 'Send',
  }
}
