import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { inSteps, pause } from '../../base/pause.ts'
import { kelmStream } from '../engine/kelm.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { type Unsaved, unsavedOf } from '../engine/output/diff-output.ts'
import { scrubKelm } from '../engine/output/error-words.ts'
import { type Unheld, unheldIn } from '../engine/output/unsavable.ts'
import { remoteGoneWords, wholeRead } from '../engine/output/why-stopped.ts'
import { residentDiffJson } from '../engine/residents/resident-call.ts'
import { DOT_IGNORE } from '../never-share/never-share-list.ts'
import { markRemoteGone } from '../projects/gone-on-vault.ts'
import { isPublished, projectOf, projectsNow } from '../projects/projects-file.ts'

/** Files of the system in a project, which a person never sees as their changes. */
const HOUSEKEEPING = new Set(['.velloran.json', '.quarnignore'])
const RUN_MS = 60_000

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
}

export type ProjectStatus =
  | {
      ok: true
      files: ChangedFile[]
      /** The project's never-share list, when it differs: no change of the person's own, and in their next save. */
      neverShare?: ChangedFile
      /** What lies in the folder and can be in no save. */
      unheld: Unheld[]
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
  if (!existsSync(root)) return { ok: true, files: [], unheld: [], remoteGone: found.remoteGone }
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
    unheld: diff.unheld,
    ...(partial ? { partial: true } : {}),
    remoteGone: found.remoteGone,
  }
}

type Diff = KelmResult & { files: Unsaved[]; unheld: Unheld[] }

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

/** Streamed, as the changes of a folder of many new files are more than a one-shot run may print. */
async function runDiff(root: string, offline: boolean): Promise<Diff> {
  const { files, unheld, hear } = changes()
  const run = await kelmStream(root, ['--json', 'diff'], { offline, ceilingMs: RUN_MS, onLine: hear })
  return { ...run, files, unheld }
}

async function heardIn(run: KelmResult): Promise<Diff> {
  const { files, unheld, hear } = changes()
  await inSteps(run.out.split('\n'), hear)
  return { ...run, files, unheld }
}

function changes(): { files: Unsaved[]; unheld: Unheld[]; hear(line: string): void } {
  const [files, unheld]: [Unsaved[], Unheld[]] = [[], []]
  const hear = (line: string) => {
    files.push(...unsavedOf(line))
    unheld.push(...unheldIn(line))
  }
  return { files, unheld, hear }
}
