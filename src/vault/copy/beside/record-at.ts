import { textAtRevision } from '../files/file-at.ts'
import { parseRecord, SUPERPOSED_FILE, type SuperpositionRecord } from './superposition-record.ts'

/** The record of clashes that a save holds; an empty one without a save. */
export async function recordAt(root: string, save: string | null): Promise<SuperpositionRecord> {
  return parseRecord(save && (await textAtRevision(root, SUPERPOSED_FILE, save)))
}
