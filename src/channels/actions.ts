import { asGiven, flag, number, options, project, record, text, textIfGiven, textOrEmpty, texts } from './marks.ts'
import { person, push, request, send } from './table.ts'

/** What the page can ask about actions and the computers that run them. */
export const actionsChannels = {
  uiDone: send('ui:done', [text, record]),
  vaultActionApprove: request('vault:action-approve', [
    project,
    text,
    options({ branch: textIfGiven, save: textIfGiven }),
  ]),
  vaultActionRead: request('vault:action-read', [project, text]),
  vaultActionSave: request('vault:action-save', [person, project, text, text, asGiven]),
  vaultActionSecretSet: request('vault:action-secret-set', [asGiven, text, textOrEmpty]),
  vaultActionSecretUnset: request('vault:action-secret-unset', [asGiven, text]),
  vaultActionSecrets: request('vault:action-secrets', [asGiven]),
  vaultActionStart: request('vault:action-start', [
    person,
    project,
    text,
    options({ branch: textIfGiven, inputs: asGiven }),
  ]),
  vaultActions: request('vault:actions', [project]),
  vaultEngineLink: request('vault:engine-link', []),
  vaultRunLog: request('vault:run-log', [project, number, options({ action: textIfGiven, branch: textIfGiven })]),
  vaultRunnerHere: request('vault:runner-here', [project]),
  vaultRunnerSwitch: request('vault:runner-switch', [person, project, flag, options({ name: asGiven })]),
  vaultRuns: request('vault:runs', [project]),
  vaultSaveRunLog: request('vault:save-run-log', [project, text, text, number]),
  vaultSaveRuns: request('vault:save-runs', [project, texts]),
  vaultTeamRunnerHere: request('vault:team-runner-here', [textOrEmpty]),
  vaultTeamRunnerSwitch: request('vault:team-runner-switch', [person, textOrEmpty, flag, options({ name: asGiven })]),
  onUiAsk: push('ui:ask'),
}
