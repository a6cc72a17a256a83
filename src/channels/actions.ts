import type { AskedPlace } from '../vault/actions/runner-place.ts'
import {
  flag,
  type Mark,
  number,
  options,
  project,
  record,
  text,
  textIfGiven,
  textIfText,
  textOrEmpty,
  texts,
} from './marks.ts'
import { person, push, request, send } from './table.ts'

/** The file that an action's steps start, with what is to stand in it. */
const script: Mark<{ path: string; text: string } | undefined> = sent => {
  const { path, text } = record(sent)
  return typeof path === 'string' && typeof text === 'string' ? { path, text } : undefined
}
const inputs: Mark<Record<string, string>> = sent =>
  Object.fromEntries(Object.entries(record(sent)).map(([name, value]) => [name, String(value)]))
/** Under which name this computer runs actions; by default the one it has. */
const runnerName: Mark<string | undefined> = sent => textIfText(sent)?.trim().slice(0, 63) || undefined
/** Whose secrets: a team's, else a project's. */
const secretPlace: Mark<AskedPlace> = sent => {
  const { team, project: folder } = record(sent)
  return typeof team === 'string' ? { team } : { project: project(folder) }
}

/** What the page can ask about actions and the computers that run them. */
export const actionsChannels = {
  uiDone: send('ui:done', [text, record]),
  vaultActionApprove: request('vault:action-approve', [
    person,
    project,
    text,
    options({ branch: textIfGiven, save: textIfGiven }),
  ]),
  vaultActionRead: request('vault:action-read', [project, text]),
  vaultActionSave: request('vault:action-save', [person, project, text, text, script]),
  vaultActionSecretSet: request('vault:action-secret-set', [secretPlace, text, textOrEmpty]),
  vaultActionSecretUnset: request('vault:action-secret-unset', [secretPlace, text]),
  vaultActionSecrets: request('vault:action-secrets', [secretPlace]),
  vaultActionStart: request('vault:action-start', [person, project, text, options({ branch: textIfGiven, inputs })]),
  vaultActions: request('vault:actions', [project]),
  vaultEngineLink: request('vault:engine-link', []),
  vaultRunLog: request('vault:run-log', [project, number, options({ action: textIfGiven, branch: textIfGiven })]),
  vaultRunnerHere: request('vault:runner-here', [project]),
  vaultRunnerSwitch: request('vault:runner-switch', [project, flag, options({ name: runnerName })]),
  vaultRuns: request('vault:runs', [project]),
  vaultSaveRunLog: request('vault:save-run-log', [project, text, text, number]),
  vaultSaveRuns: request('vault:save-runs', [project, texts]),
  vaultTeamRunnerHere: request('vault:team-runner-here', [textOrEmpty]),
  vaultTeamRunnerSwitch: request('vault:team-runner-switch', [textOrEmpty, flag, options({ name: runnerName })]),
  onUiAsk: push('ui:ask'),
}
