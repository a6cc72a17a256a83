import type { PendingChanges } from './quiet-time.ts'

/** The message of a save that nobody asked for. How many files it holds is known once they are staged. */
export function automaticSaveMessage({ names, overflow }: PendingChanges, files = names.length): string {
  return `checkpoint: ${changesInWords(files, overflow)}`
}

function changesInWords(files: number, overflow: PendingChanges['overflow']): string {
  if (overflow === 'watch') return 'files changed faster than the watch could name them'
  if (overflow === 'most') return 'more than 100,000 files'
  return files === 1 ? '1 file' : `${files} files`
}
