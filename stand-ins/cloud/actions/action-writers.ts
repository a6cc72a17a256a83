/*
 * Keeps, for each path and text hash among a project's actions, the account that answers for it,
 * and lists those accounts for a save. Rows are keyed by content, so an edited file has no writer
 * until it is noted again.
 */
import { ACTIONS_DIR } from '../../../src/vault/rules/action-words.ts'
import type { VaultFile, VaultRepository } from '../../store/vault-types.ts'
import type { CloudState } from '../state/cloud-state.ts'

/** Who first pushed each text among a project's actions, or approved it since: whoever runs it does what they wrote. */
export function noteActionWriter(state: CloudState, saves: VaultRepository, save: string, account: string): void {
  note(state, 'IGNORE', saves, save, account)
}

/**
 * Approval replaces the recorded account, where noteActionWriter leaves an existing one in place.
 */
export function approveActions(state: CloudState, saves: VaultRepository, save: string, account: string): void {
  note(state, 'REPLACE', saves, save, account)
}

export function actionWriters(state: CloudState, saves: VaultRepository, save: string): string[] {
  const find = state.prepare('SELECT account FROM action_writers WHERE project = ? AND path = ? AND hash = ?').pluck()
  const writers = actionFiles(saves, save).map(({ path, hash }) => find.get(saves.id, path, hash))
  // Files with no recorded account yield undefined and are dropped, and an account behind several
  // files appears once. An empty list can therefore also mean that nobody was noted.
  return [...new Set(writers.filter(writer => typeof writer === 'string'))]
}

function note(
  state: CloudState,
  verb: 'IGNORE' | 'REPLACE',
  saves: VaultRepository,
  save: string,
  account: string,
): void {
  const insert = state.prepare(
    `INSERT OR ${verb} INTO action_writers (project, path, hash, account) VALUES (?, ?, ?, ?)`,
  )
  for (const { path, hash } of actionFiles(saves, save)) insert.run(saves.id, path, hash, account)
}

/** Definitions, and the scripts beside them. */
function actionFiles(saves: VaultRepository, save: string, folder = ACTIONS_DIR): VaultFile[] {
  // A folder that the save lacks counts as empty, which ends the search there.
  const { folders = [], files = [] } = saves.folder(save, folder) ?? {}
  return [...files, ...folders.flatMap(({ path }) => actionFiles(saves, save, path))]
}
