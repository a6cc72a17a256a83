import { jsonLine } from './kelm-rows.ts'

/** One file that differs from the save a copy stands on. */
export type Unsaved = {
  rel: string
  change: 'A' | 'D' | 'M'
  /** Where a moved file was. */
  from?: string
}

/** The changed files in the output of `--json diff`. */
export function unsavedOf(out: string): Unsaved[] {
  const files: Unsaved[] = []
  for (const text of out.split('\n')) {
    if (!text.includes('"fileDiff"')) continue
    const data = (jsonLine(text)?.data ?? {}) as { path?: unknown; patch?: unknown; action?: unknown }
    if (typeof data.path !== 'string' || data.path === '') continue
    const rel = data.path.replaceAll('\\', '/')
    if (data.action === 'add') files.push({ rel, change: 'A' })
    else if (data.action === 'delete') files.push({ rel, change: 'D' })
    else {
      const from = movedFrom(typeof data.patch === 'string' ? data.patch : '', rel)
      files.push(from === undefined ? { rel, change: 'M' } : { rel, change: 'M', from })
    }
  }
  return files
}

function movedFrom(patch: string, rel: string): string | undefined {
  const named = /^move from (.+?)\r?$/m.exec(patch)?.[1] ?? /^--- (.+?)(?:@\d+)?\r?$/m.exec(patch)?.[1]
  const from = named?.trim().replaceAll('\\', '/')
  // The header shows no more of a name than its first line, without the blanks around it.
  const own = rel.split('\n', 1)[0]!.trim()
  return from === undefined || from === '/dev/null' || from === own ? undefined : from
}
