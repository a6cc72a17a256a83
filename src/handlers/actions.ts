import { basename } from 'node:path'
import { readFileText } from '../app/read-files.ts'
import { refused } from '../base/refused.ts'
import type { actionsChannels } from '../channels/actions.ts'
import type { Person } from '../channels/person.ts'
import type { HandlersOf } from '../channels/table.ts'
import { actionAskBox, firstCommand } from '../vault/actions/ask-before-action.ts'
import type { AskedPlace } from '../vault/actions/runner-place.ts'
import type { ApproveOptions, StartOptions } from '../vault/actions/start-action.ts'
import {
  actionSecretSet,
  actionSecrets,
  actionSecretUnset,
  fileAtRevision,
  projectActionApprove,
  projectActionRead,
  projectActionSave,
  projectActionStart,
  projectActionsList,
  projectRunLog,
  projectRunsAll,
  projectSaveRunLog,
  projectSaveRuns,
  runnerStart,
  runnerStatus,
  runnerStop,
  serviceLinkState,
  uiAnswer,
} from '../vault/index.ts'
import { definitionFile } from '../vault/rules/action-types.ts'
import type { UiAsk } from '../vault/service-calls/show-in-app.ts'
import { allows, caught, notAProject } from './wrap-handlers.ts'

/** `onUiAsk` hears the questions of other processes that the page is to show. */
export const actionsHandlers = (onUiAsk: (tell: (question: { id: string; ask: UiAsk }) => void) => unknown) =>
  ({
    vaultActions: projectActionsList,
    vaultActionRead: projectActionRead,
    vaultActionSave: saveAsked,
    vaultActionStart: startAsked,
    vaultActionApprove: approveAsked,
    vaultRuns: projectRunsAll,
    vaultRunLog: projectRunLog,
    vaultSaveRuns: projectSaveRuns,
    vaultSaveRunLog: projectSaveRunLog,

    vaultRunnerHere: project => runnerStatus({ project }),
    vaultTeamRunnerHere: team => runnerStatus({ team }),
    vaultRunnerSwitch: (project, on, options) => switchRunner({ project }, on, options),
    vaultTeamRunnerSwitch: (team, on, options) => switchRunner({ team }, on, options),

    vaultActionSecrets: actionSecrets,
    vaultActionSecretSet: actionSecretSet,
    vaultActionSecretUnset: actionSecretUnset,

    vaultEngineLink: serviceLinkState,
    onUiAsk,
    uiDone: (id, answer) => void uiAnswer(id, answer).catch(() => {}),
  }) satisfies HandlersOf<typeof actionsChannels>

/** Writes an action's definition; a script that it starts only when the person allows it. */
async function saveAsked(
  person: Person,
  folder: string,
  action: string,
  definition: string,
  script?: { path: string; text: string },
) {
  const refusal = notAProject(folder)
  if (refusal) return refused(refusal)
  const command = firstCommand(definition)
  const asked = script && actionAskBox('save', basename(folder), action, command, script.path)
  return !asked || (await allows(person, asked))
    ? projectActionSave(folder, action, definition, script)
    : notConfirmed('Not saved: you did not allow the script to be written.')
}

async function startAsked(person: Person, folder: string, action: string, options: StartOptions) {
  const refusal = notAProject(folder)
  if (refusal) return refused(refusal)
  const read = await caught(projectActionRead)(folder, action)
  return (await mayRun(person, folder, action, read.ok ? read.text : undefined))
    ? projectActionStart(folder, action, options)
    : NOT_RUN
}

/** Lets a run go on that somebody else set off, with what their save has it do. */
async function approveAsked(person: Person, folder: string, action: string, options: ApproveOptions) {
  const refusal = notAProject(folder)
  if (refusal) return refused(refusal)
  const { save } = options
  const file = definitionFile(action)
  const saved = save ? await caught(fileAtRevision)(folder, file, save) : undefined
  return (await mayRun(person, folder, action, saved?.ok ? await readFileText(saved.path) : undefined))
    ? projectActionApprove(folder, action, options)
    : NOT_RUN
}

function mayRun(person: Person, folder: string, action: string, definition: string | undefined): Promise<boolean> {
  return allows(person, actionAskBox('start', basename(folder), action, firstCommand(definition)))
}

const NOT_RUN = notConfirmed('Not run: you did not allow it.')

function notConfirmed(error: string) {
  return { ok: false as const, code: 'not_confirmed' as const, error }
}

/** Switches this computer on or off as one that runs the actions of a place. */
async function switchRunner(place: AskedPlace, on: boolean, { name }: { name?: string | undefined }) {
  if (!on) return runnerStop(place)
  const { loop: _, ...started } = await runnerStart(place, { hold: true, name })
  return started
}
