import { parseAction, problemLine } from '../../../src/vault/rules/action-definition.ts'
import {
  ACTION_EXT,
  ACTION_MAX_BYTES,
  ACTIONS_DIR,
  type ActionDefinition,
  definitionFile,
} from '../../../src/vault/rules/action-types.ts'
import type { CloudState } from '../cloud-state.ts'
import type { BranchMove, VaultFile, VaultRepository } from '../vault-types.ts'

/** The actions that a save defines; a file that can't be read as one defines none. */
export function definitionsAt(saves: VaultRepository, save: string): ActionDefinition[] {
  const files = saves.folder(save, ACTIONS_DIR)?.files ?? []
  return files.flatMap(file => {
    const read = file.path.endsWith(ACTION_EXT) ? readDefinition(saves, file) : undefined
    return read?.def ?? []
  })
}

/** One action as a save defines it, what is wrong with its definition, or undefined. */
export function definitionAt(
  saves: VaultRepository,
  save: string,
  action: string,
): { def?: ActionDefinition; problem?: string } | undefined {
  const file = saves.file(save, definitionFile(action))
  return file && readDefinition(saves, file)
}

function readDefinition(saves: VaultRepository, file: VaultFile): { def?: ActionDefinition; problem?: string } {
  const name = file.path.slice(ACTIONS_DIR.length + 1)
  const size = saves.length(file) ?? Number.POSITIVE_INFINITY
  const text = size > ACTION_MAX_BYTES ? undefined : saves.read(file)?.toString('utf8')
  if (text === undefined) return { problem: `${name} could not be read` }
  const parsed = parseAction(text.replace(/^\uFEFF/, ''), name)
  return parsed.ok ? { def: parsed.def } : { problem: problemLine(name, parsed.problems[0]!) }
}

/** Notes who first pushed each text among a project's actions. */
export function noteActionWriter(state: CloudState, saves: VaultRepository, { head, account }: BranchMove): void {
  const insert = state.prepare('INSERT OR IGNORE INTO action_texts (project, hash, account) VALUES (?, ?, ?)')
  for (const { hash } of filesBelow(saves, head, ACTIONS_DIR)) insert.run(saves.id, hash, account)
}

/** Whoever approves a run answers for its texts, but not where another action uses them. */
export function approveAction(
  state: CloudState,
  saves: VaultRepository,
  { save, action }: { save: string; action: string },
  account: string,
): void {
  const insert = state.prepare(
    'INSERT OR REPLACE INTO action_approvals (project, action, hash, account) VALUES (?, ?, ?, ?)',
  )
  for (const { hash } of filesOf(saves, save, action)) insert.run(saves.id, action, hash, account)
}

/** Who wrote what an action runs, or approved it since: whoever runs it does what they say. */
export function actionWriters(state: CloudState, saves: VaultRepository, save: string, action: string): string[] {
  const approver = state
    .prepare('SELECT account FROM action_approvals WHERE project = ? AND action = ? AND hash = ?')
    .pluck()
  const writer = state.prepare('SELECT account FROM action_texts WHERE project = ? AND hash = ?').pluck()
  const people = filesOf(saves, save, action).map(
    ({ hash }) => approver.get(saves.id, action, hash) ?? writer.get(saves.id, hash),
  )
  return [...new Set(people.filter(person => typeof person === 'string'))]
}

/** Its definition, and every script beside them, since one may start another. */
function filesOf(saves: VaultRepository, save: string, action: string): VaultFile[] {
  const isOther = (path: string) => path.endsWith(ACTION_EXT) && path !== definitionFile(action)
  return filesBelow(saves, save, ACTIONS_DIR).filter(({ path }) => !isOther(path))
}

function filesBelow(saves: VaultRepository, save: string, folder: string): VaultFile[] {
  const { folders = [], files = [] } = saves.folder(save, folder) ?? {}
  return [...files, ...folders.flatMap(({ path }) => filesBelow(saves, save, path))]
}
