/*
 * Reads what the engine prints while it switches branches, either the finished output as a whole
 * or one line at a time for progress. The whole output is parted into log records, complete
 * records and plain lines, and their messages are joined into one text in which edits and held
 * files are looked for. The progress reader keeps nothing between calls, so its caller has to
 * remember the last answer.
 */
import type { KelmResult } from '../kelm-result.ts'
import { heldOpenWords } from './error-words.ts'
import { jsonLine, kelmRows } from './output-lines.ts'
import { editsInTheWay, told, whyStopped } from './why-stopped.ts'

const WORDS = {
  unknownBranch: /Invalid branch/i,
  /** Only the vault may have what the copy lacks for it. */
  needsVault:
    /Address not found:\s*[0-9a-f]{32,}|Failed to synchronize state|failed to load current latest state|deserializing state|Invalid branch/i,
}

/** What a switch to another branch answers, in records, and what it came to. */
export type SwitchRun = ReturnType<typeof switchRun>

export function switchRun({ ok, out }: KelmResult, branch: string) {
  const logged = kelmRows<{ level?: unknown; message?: unknown }>(out, 'log')
  const ended = kelmRows<{ status?: unknown; error?: { message?: unknown } }>(out, 'complete')
  // Logged errors stand before those of complete records, and the first of them becomes the
  // refusal. A complete record with status 0 adds nothing, even if it carries an error object.
  const errors = firstLines([
    ...logged.filter(({ level }) => level === 'error').map(({ message }) => message),
    ...ended.filter(({ status }) => status).map(({ error }) => error?.message),
  ])
  const plain = out.split('\n').filter(line => line.trim() !== '' && !line.startsWith('{'))
  // Messages are taken out of their records first: in raw JSON a quote in a file name is escaped,
  // and the held-open words would not stand at the end of a line, where heldOpenWords looks for
  // them.
  const said = [...firstLines(logged.map(({ message }) => message)), ...errors, ...plain].join('\n')
  return {
    ok,
    ...whyStopped(out),
    ...told(out, WORDS),
    edits: editsInTheWay(said),
    heldOpen: heldOpenWords(said),
    /** It says that the copy is on that branch now. */
    switched:
      kelmRows(out, 'branchSwitchEnd').length > 0 ||
      plain.some(line => `${line.trim()} `.startsWith(`Switched to branch ${branch} `)),
    refusal: errors[0] ?? plain.find(line => line.startsWith('[Error]')) ?? plain.at(-1)?.trim(),
  }
}

/**
 * Messages that are empty or no strings are dropped, so a failed record without a message leaves
 * the refusal to the plain lines.
 */
function firstLines(messages: unknown[]): string[] {
  return messages.flatMap(text => (typeof text === 'string' && text !== '' ? [text.split('\n', 1)[0]!] : []))
}

type SwitchedSoFar = { files: number; total: number; bytesDone: number; bytesTotal: number } | { last: string }

/** How far a switch is, as a line of its output tells it. */
export function switchedSoFar(line: string): SwitchedSoFar | undefined {
  const record = line.startsWith('{') ? jsonLine(line) : undefined
  const data = (record?.data ?? {}) as Record<string, unknown>
  // A field that is absent or not a number counts as 0: fileUpdate 3 and fileDelete 1 without
  // fileAutomerge give 4 files.
  const count = (...names: string[]) => names.reduce((sum, name) => sum + (Number(data[name]) || 0), 0)
  if (record?.tagName === 'revisionSyncProgress')
    return {
      files: count('fileUpdate', 'fileDelete', 'fileAutomerge'),
      total: count('fileUpdateTotal', 'fileDeleteTotal'),
      bytesDone: count('bytesUpdate'),
      bytesTotal: count('bytesUpdateTotal'),
    }
  return record?.tagName === 'revisionSyncFile' && typeof data.path === 'string' ? { last: data.path } : undefined
}
