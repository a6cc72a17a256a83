import { sep } from 'node:path'
import { jsonLine } from './kelm-rows.ts'

/** One file that differs from the save a copy stands on. */
export type Unsaved = {
  rel: string
  change: 'A' | 'D' | 'M'
  /** Where a moved file was. */
  from?: string
}

/** The changed files in the output of `--json diff`. Where "/" separates, a backslash is part of a file's name. */
export function unsavedOf(out: string, separator: string = sep): Unsaved[] {
  const files: Unsaved[] = []
  for (const text of out.split('\n')) {
    if (!text.includes('"fileDiff"')) continue
    const data = (jsonLine(text)?.data ?? {}) as { path?: unknown; patch?: unknown; action?: unknown }
    if (typeof data.path !== 'string' || data.path === '') continue
    const rel = data.path.replaceAll(separator, '/')
    if (data.action === 'add') files.push({ rel, change: 'A' })
    else if (data.action === 'delete') files.push({ rel, change: 'D' })
    else {
      const from = movedFrom(typeof data.patch === 'string' ? data.patch : '', rel, separator)
      files.push(from === undefined ? { rel, change: 'M' } : { rel, change: 'M', from })
    }
  }
  return files
}

function movedFrom(patch: string, rel: string, separator: string): string | undefined {
  const named = /^move from (.+?)\r?$/m.exec(patch)?.[1] ?? /^--- (.+?)(?:@\d+)?\r?$/m.exec(patch)?.[1]
  const from = named?.trim().replaceAll(separator, '/')
  // The header shows no more of a name than its first line, without the blanks around it.
  const own = rel.split('\n', 1)[0]!.trim()
  return from === undefined || from === '/dev/null' || from === own ? undefined : from
}
