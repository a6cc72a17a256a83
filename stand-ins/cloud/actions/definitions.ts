import { parseAction, problemLine } from '../../../src/vault/rules/action-definition.ts'
import {
  ACTION_EXT,
  ACTION_MAX_BYTES,
  ACTIONS_DIR,
  type ActionDefinition,
  definitionFile,
} from '../../../src/vault/rules/action-fields.ts'
import type { VaultFile, VaultRepository } from '../../store/vault-side.ts'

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
