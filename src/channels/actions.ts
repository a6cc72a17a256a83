/*
 * Lists the channels for actions, their runs, secrets and runners, each with its name and one mark
 * per argument in the order the page sends them. A mark is a function that takes an untyped value
 * and gives back a typed one, and the marks defined here add the shapes that only these channels
 * need. The helper around an entry, such as looks, asks or changes, sets what kind of channel it
 * is.
 */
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
import { asks, changes, looks, push, send } from './table.ts'

/** The file that an action's steps start, with what is to stand in it. */
const script: Mark<{ path: string; text: string } | undefined> = sent => {
  // Both fields have to be text, or the whole script counts as not given; a path without text is
  // not passed on by half. Empty strings do pass.
  const { path, text } = record(sent)
  return typeof path === 'string' && typeof text === 'string' ? { path, text } : undefined
}
/**
 * Each value becomes text, whatever its type: { count: 3, dry: true } turns into { count: '3',
 * dry: 'true' }, and a null into 'null'.
 */
const inputs: Mark<Record<string, string>> = sent =>
  Object.fromEntries(Object.entries(record(sent)).map(([name, value]) => [name, String(value)]))
/** Under which name this computer runs actions; by default the one it has. */
const runnerName: Mark<string | undefined> = sent => textIfText(sent)?.trim().slice(0, 63) || undefined
/** Whose secrets: a team's, else a project's. */
const secretPlace: Mark<AskedPlace> = sent => {
  // A team wins when both are sent, and the project is then not looked at. Only when team is no
  // text does the folder go through the project mark.
  const { team, project: folder } = record(sent)
  return typeof team === 'string' ? { team } : { project: project(folder) }
}

/** What the page can ask about actions and the computers that run them. */
export const actionsChannels = {
  uiDone: send('ui:done', [text, record]),
  vaultActionApprove: asks('vault:action-approve', [
    project,
    text,
    options({ branch: textIfGiven, save: textIfGiven }),
  ]),
  vaultActionRead: looks('vault:action-read', [project, text]),
  vaultActionSave: changes('vault:action-save', [project, text, text, script]),
  vaultActionSecretSet: asks('vault:action-secret-set', [secretPlace, text, textOrEmpty]),
  vaultActionSecretUnset: asks('vault:action-secret-unset', [secretPlace, text]),
  vaultActionSecrets: looks('vault:action-secrets', [secretPlace]),
  vaultActionStart: asks('vault:action-start', [project, text, options({ branch: textIfGiven, inputs })]),
  vaultActions: looks('vault:actions', [project]),
  vaultEngineLink: looks('vault:engine-link', []),
  vaultRunLog: looks('vault:run-log', [project, number, options({ action: textIfGiven, branch: textIfGiven })]),
  vaultRunnerHere: looks('vault:runner-here', [project]),
  vaultRunnerSwitch: asks('vault:runner-switch', [project, flag, options({ name: runnerName })]),
  vaultRuns: looks('vault:runs', [project]),
  vaultSaveRunLog: looks('vault:save-run-log', [project, text, text, number]),
  vaultSaveRuns: looks('vault:save-runs', [project, texts]),
  vaultTeamRunnerHere: looks('vault:team-runner-here', [textOrEmpty]),
  vaultTeamRunnerSwitch: asks('vault:team-runner-switch', [textOrEmpty, flag, options({ name: runnerName })]),
  onUiAsk: push('ui:ask'),
}
