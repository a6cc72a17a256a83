export type FileHistoryEntry = {
  version: number
  date: string
  message: string
  description?: string
  signature: string
  /** A, M, D or R, followed by " (merge)" for a merge save. */
  change: string
  fromPath?: string
  by?: 'person' | 'agent'
  bySource?: 'detected' | 'declared'
  agent?: string
}

export type FileHistoryOptions = {
  limit?: number
  /** Only saves below this number. */
  before?: number
  /** The file need not exist on disk. */
  gone?: boolean
  /** Read this copy and never the vault. */
  local?: boolean
}

export type FileHistoryPage = { entries: FileHistoryEntry[]; more: boolean; next: number | null }

/** The saves that changed a file, newest first; empty when they cannot be read. */
export async function fileHistoryPageQuiet(
  copy: string,
  file: string,
  options: FileHistoryOptions = {},
): Promise<FileHistoryPage> {
  throw new Error('not built')
}

/** The same as a list. Throws when the history could not be read, so that nobody takes it for "never saved". */
export async function fileHistoryQuiet(
  copy: string,
  file: string,
  options: FileHistoryOptions = {},
): Promise<FileHistoryEntry[]> {
  throw new Error('not built')
}
