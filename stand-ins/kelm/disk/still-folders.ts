import { type Store, sql } from '../../store/database.ts'

/**
 * A folder whose files were all found to be those of the save keeps a print of how it looked then. While it looks the same,
 * neither its list nor what its files hold is read again: most folders of a large project are still.
 */
export type StillFolders = Map<string, string>

/** The prints of a folder and of those below it that were made under these rules. */
export function stillFolders(store: Store, rules: string, folder: string): StillFolders {
  const query = 'select folder, print from still where folder >= ? and folder < ?'
  // The letter after the slash.
  const rows = sql<{ folder: string; print: string }>(store, query).all(
    folder,
    folder === '' ? '\u{10ffff}' : `${folder}0`,
  )
  const still: StillFolders = new Map()
  for (const { folder, print } of rows) if (print.startsWith(rules)) still.set(folder, print.slice(rules.length + 1))
  return still
}

export function keepStill(store: Store, folder: string, print: string | undefined): void {
  if (print === undefined) sql(store, 'delete from still where folder = ?').run(folder)
  else sql(store, 'insert or replace into still values (?, ?)').run(folder, print)
}
