import type { PendingChanges } from './quiet-time.ts'

/** The message of a save that nobody asked for. */
export function automaticSaveMessage({ names, overflow }: Pick<PendingChanges, 'names' | 'overflow'>): string {
  return `checkpoint: ${changesInWords(names, overflow)}`
}

function changesInWords(names: readonly string[], overflow: PendingChanges['overflow']): string {
  if (overflow === 'watch') return 'files changed faster than the watch could name them'
  if (overflow === 'most') return 'more than 100,000 files'
  return names.length === 1 ? '1 file' : `${names.length} files`
}
