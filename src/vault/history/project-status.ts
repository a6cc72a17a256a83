import { existsSync } from 'node:fs'
import { basename, join, sep } from 'node:path'
import { inSteps, pause } from '../../base/pause.ts'
import { kelmStream, type StreamOptions } from '../engine/kelm.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { scrubKelm } from '../engine/output/error-words.ts'
import { jsonLine } from '../engine/output/output-lines.ts'
import { type Unsavable, unsavableIn } from '../engine/output/unsavable.ts'
import { remoteGoneWords, wholeRead } from '../engine/output/why-stopped.ts'
import { residentDiffJson } from '../engine/residents/resident-call.ts'
import { DOT_IGNORE } from '../never-share/never-share-list.ts'
import { markRemoteGone } from '../projects/gone-on-vault.ts'
import { isPublished, projectOf, projectsNow } from '../projects/projects-file.ts'

/** Files of the system in a project, which a person never sees as their changes. */
const HOUSEKEEPING = new Set(['.velloran.json', '.quarnignore'])
/** Somebody waits for the status; what changes a copy needs all of its changes. */
const SHOWN_MS = 60_000
const WHOLE_COPY_MS = 600_000

export type ChangedFile = {
  /** Absolute. */
  path: string
  /** Inside the project, with forward slashes. */
  rel: string
  change: 'A' | 'M' | 'D'
  root: string
  rootLabel: string
  /** Where a moved file was. */
  from?: string
  /** Only where that changed: whether it can be run now. */
  runs?: boolean
  /** It was moved, and nothing else. */
  isSame?: true
}

export type ProjectStatus =
  | {
      ok: true
      files: ChangedFile[]
      /** The project's never-share list, when it differs: no change of the person's own, and in their next save. */
      neverShare?: ChangedFile
      /** What lies in the folder and can be in no save. */
      unsavable: Unsavable[]
      /** Part of the answer may be missing. */
      partial?: true
      /** The project was removed from the cloud. */
      remoteGone: boolean
    }
  | { ok: false; error: string }

/** Which files of a project differ from its current save. */
export async function projectStatusQuiet(project: string): Promise<ProjectStatus> {
  const record = projectOf(projectsNow(), project)
  if (!record) return { ok: false, error: 'project not found' }
  const root = record.path
  const found = { partial: false, remoteGone: record.remoteGoneAt !== undefined }
  if (!existsSync(root)) return { ok: true, files: [], unsavable: [], remoteGone: found.remoteGone }
  const diff = await readDiff(root, found)
  const files: ChangedFile[] = []
  let neverShare: ChangedFile | undefined
  for (const unsaved of diff.files) {
    await pause()
    const { rel } = unsaved
    const file = { ...unsaved, path: join(root, rel), root, rootLabel: basename(root) }
    if (!HOUSEKEEPING.has(rel.slice(rel.lastIndexOf('/') + 1).toLowerCase())) files.push(file)
    else if (rel === DOT_IGNORE) neverShare = file
  }
  if (files.length === 0 && !diff.ok)
    return { ok: false, error: scrubKelm(diff.out).slice(0, 200) || 'the changes of this project could not be read' }
  const partial = found.partial || !wholeRead(diff).ok
  return {
    ok: true,
    files,
    ...(neverShare && { neverShare }),
    unsavable: diff.unsavable,
    ...(partial ? { partial: true } : {}),
    remoteGone: found.remoteGone,
  }
}

type Diff = KelmResult & { files: Unsaved[]; unsavable: Unsavable[] }

/** The copy's own diff; when that lacks a piece of a save, the vault may have it. */
async function readDiff(root: string, found: { partial: boolean; remoteGone: boolean }): Promise<Diff> {
  const resident = await residentDiffJson(root)
  const here = resident ? await heardIn(resident) : await runDiff(root, true)
  if (wholeRead(here).ok || !isPublished(root)) return here
  const askedAt = Date.now()
  const online = await runDiff(root, false)
  if (!online.ok && remoteGoneWords(online.out)) {
    markRemoteGone(root, askedAt)
    found.remoteGone = true
  }
  if (online.ok || online.files.length > here.files.length) return online
  found.partial = true
  return here.files.length > 0 || online.out.trim() === '' ? here : online
}

/** The files that differ from the save a copy stands on; nothing when they can't be read. */
export async function unsavedHere(root: string): Promise<Unsaved[] | undefined> {
  const { ok, files } = await runDiff(root, true, { ceilingMs: WHOLE_COPY_MS, viaResident: true })
  return ok ? files : undefined
}

/** Where unsaved files lie, and where those were that were moved. */
export function unsavedPlaces(files: readonly Pick<Unsaved, 'rel' | 'from'>[]): string[] {
  return files.flatMap(({ rel, from }) => (from === undefined ? [rel] : [rel, from]))
}

/** Where moved files were: a save that took only their new places would end their history, and leave the old ones. */
export async function formerPlaces(root: string, paths: readonly string[]): Promise<string[]> {
  const named = new Set(paths)
  const unsaved = (await unsavedHere(root)) ?? []
  return unsaved.flatMap(file => (file.from !== undefined && named.has(file.rel) ? [file.from] : []))
}

/** Streamed, as the changes of a folder of many new files are more than a one-shot run may print. */
async function runDiff(root: string, offline: boolean, more: StreamOptions = {}): Promise<Diff> {
  const { files, unsavable, hear } = changes()
  const run = await kelmStream(root, ['--json', 'diff'], { offline, ceilingMs: SHOWN_MS, ...more, onLine: hear })
  return { ...run, files, unsavable }
}

async function heardIn(run: KelmResult): Promise<Diff> {
  const { files, unsavable, hear } = changes()
  await inSteps(run.out.split('\n'), hear)
  return { ...run, files, unsavable }
}

function changes(): { files: Unsaved[]; unsavable: Unsavable[]; hear(line: string): void } {
  const [files, unsavable]: [Unsaved[], Unsavable[]] = [[], []]
  const hear = (line: string) => {
    files.push(...unsavedOf(line))
    unsavable.push(...unsavableIn(line))
  }
  return { files, unsavable, hear }
}

/** One file that differs from the save a copy stands on. */
export type Unsaved = {
  rel: string
  change: 'A' | 'D' | 'M'
  /** Where a moved file was. */
  from?: string
  /** Only where that changed: whether it can be run now. */
  runs?: boolean
  /** It was moved, and nothing else. */
  isSame?: true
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
      const patch = typeof data.patch === 'string' ? data.patch : ''
      const from = movedFrom(patch, rel, separator)
      const mode = /^new mode 100(755|644)$/m.exec(patch)?.[1]
      const isSame = from !== undefined && ONLY_MOVED.test(patch)
      files.push({
        rel,
        change: 'M',
        ...(from !== undefined && { from }),
        ...(mode && { runs: mode === '755' }),
        ...(isSame && { isSame }),
      })
    }
  }
  return files
}

const ONLY_MOVED = /^move from .+\r?\nmove to .+\s*$/

function movedFrom(patch: string, rel: string, separator: string): string | undefined {
  const named = /^move from (.+?)\r?$/m.exec(patch)?.[1] ?? /^--- (.+?)(?:@\d+)?\r?$/m.exec(patch)?.[1]
  const from = named?.trim().replaceAll(separator, '/')
  // The header shows no more of a name than its first line, without the blanks around it.
  const own = rel.split('\n', 1)[0]!.trim()
  return from === undefined || from === '/dev/null' || from === own ? undefined : from
}
