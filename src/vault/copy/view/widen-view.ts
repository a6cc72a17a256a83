import { basename, join } from 'node:path'
import { lstatAt } from '../../../base/files-and-folders.ts'
import { firstFew } from '../../../base/texts.ts'
import { UNREACHABLE, UNREACHABLE_PULL } from '../../cloud/no-cloud-words.ts'
import { type DownloadRefused, downloadRefusal } from '../../downloads/download-limit.ts'
import { enteringLinksWeight } from '../../downloads/download-weight.ts'
import { freeBytesFor } from '../../engine/free-space.ts'
import { kelm, kelmTransfer } from '../../engine/kelm.ts'
import type { KelmResult } from '../../engine/kelm-result.ts'
import { scrubKelm } from '../../engine/output/error-words.ts'
import { outputLines } from '../../engine/output/output-lines.ts'
import { DONE, STOPPED_BY_FILES } from '../../engine/output/sync-output.ts'
import { whyStopped } from '../../engine/output/why-stopped.ts'
import { withPathList } from '../../engine/path-args.ts'
import { tellTreeChanged } from '../../engine/tree-changes.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { leftOutHere, readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { isView, setViewRules, viewFileText } from '../../history/view-rules-file.ts'
import { heedAgreedRules } from '../../never-share/agreed-rules.ts'
import { neverSharedTest } from '../../never-share/is-never-shared.ts'
import { keepNeverShare, noteMovingRules } from '../../never-share/keep-never-share.ts'
import { DOT_IGNORE, neverShareLines } from '../../never-share/never-share-list.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { vaultReachable } from '../../projects/wait-for-cloud.ts'
import type { PathTest } from '../../rules/never-share-rules.ts'
import { viewMeaning } from '../../rules/view-lines.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { notingWhatComes } from '../../turns/progress.ts'
import { diskHashes, savedHashes } from '../files/file-hashes.ts'
import { fileStamp } from '../files/put-in-place.ts'
import {
  inUseWords,
  rememberSetAside,
  restoreSetAside,
  type SetAsideRun,
  setAsideFiles,
  setAsideWords,
} from '../files/set-aside.ts'
import { clearNarrowed, sameSinceNarrowing, staleLeftovers, uneditedSince } from './narrowed.ts'
import { CHANGED_MEANWHILE, viewSyncDry, viewSyncRefusal } from './view-judgement.ts'

/** What came of a change of what a copy takes in. */
export type ViewChange =
  | {
      ok: true
      /** True: it took in more. False: it only narrowed or rewrote the rules. Null: it narrowed first, then widened. */
      widened: boolean | null
      written?: number
      bytes?: number
      setAside?: SetAsideRun
      /** Not every file could be looked at that an earlier narrowing may have left. */
      leftoversUnchecked?: boolean
      /** Files with unsaved changes that left the view; they stay on disk. */
      unsavedLeaving?: string[]
      note?: string
    }
  | ViewRefused

export type ViewRefused = DownloadRefused

const SET_ASIDE_ROUNDS = 4

/** Takes more into the copy. Files in the way are moved aside first, and put back when nothing came of it. */
export async function widenView(
  root: string,
  oldMeaning: string[],
  lines: string[],
  options: { yes?: boolean } = {},
): Promise<ViewChange> {
  const widened = await holdingCopy<ViewChange>(root, async () => {
    const isNeverShared = neverSharedTest(root)
    const widening = { copy: root, lines, oldMeaning, yes: options.yes === true, edited: [], isNeverShared }
    return keepingRules(widening, () => withPathList(lines, viewFile => widen(widening, viewFile)))
  })
  return widened ?? stillWorking(root)
}

/**
 * Never-share rules that were added while their list was out of view hold on, though others' list may take its place.
 * What others let through it since stays home, too.
 */
async function keepingRules<Answer>({ copy, edited }: Widening, widen: () => Promise<Answer>): Promise<Answer> {
  const rules = neverShareLines(copy) ?? []
  const endNote = noteMovingRules(copy, rules)
  try {
    return await widen()
  } finally {
    const mayGo = !edited.includes(DOT_IGNORE)
    if (!mayGo) keepNeverShare(copy, rules)
    endNote(mayGo)
    await heedAgreedRules(copy)
  }
}

export function stillWorking(root: string): ViewRefused {
  return { ok: false, error: `${basename(root)} is still working: try again in a moment` }
}

type Widening = {
  copy: string
  lines: string[]
  oldMeaning: string[]
  yes: boolean
  setAside?: SetAsideRun
  /** Those set aside that the person edited since they left the view. */
  edited: string[]
  /** By the rules as they were before anything moved. */
  isNeverShared: PathTest
  leftoversUnchecked?: boolean
}

async function widen(widening: Widening, viewFile: string): Promise<ViewChange> {
  if (!isView(widening.copy, widening.oldMeaning)) return CHANGED_MEANWHILE
  // Asked afresh: syncing to the save that the copy was on a moment ago would move it back.
  const save = (await readPositionNow(widening.copy))?.revision
  if (!save) return { ok: false, error: UNREAD_POSITION }
  const coming = { files: 0, bytes: 0 }
  let refusal: ViewRefused | undefined
  try {
    refusal = (await clearTheWay(widening, save, viewFile, coming)) ?? (await weigh(widening, coming))
  } catch (error) {
    refusal = { ok: false, error: `nothing moved: ${error instanceof Error ? error.message : error}` }
  }
  if (refusal) return putBack(widening, save, refusal)
  return takeIn(widening, save, viewFile, coming)
}

/** What the sync will write and bring down. */
type Coming = { files: number; bytes: number }

/** Moves aside what stands where files come in, until the engine says that the sync can be done. */
async function clearTheWay(
  widening: Widening,
  save: string,
  viewFile: string,
  coming: Coming,
): Promise<ViewRefused | undefined> {
  const { copy, lines, oldMeaning } = widening
  const leftovers = await staleLeftovers(copy, oldMeaning, viewMeaning(lines))
  if (leftovers.capped) widening.leftoversUnchecked = true
  let inTheWay = leftovers.files
  for (let round = 0; ; round++) {
    const stuck = moveAside(widening, inTheWay)
    if (stuck.length > 0) return { ok: false, code: 'in_use', error: inUseWords(stuck) }
    const reading = await viewSyncDry(copy, save, viewFile)
    inTheWay = reading.inTheWay
    if (reading.status === DONE) {
      coming.files = reading.files
      coming.bytes = reading.bytes
      return undefined
    }
    const canClear = reading.status === STOPPED_BY_FILES && inTheWay.length > 0 && reading.leavingUnsaved.length === 0
    if (!canClear || round === SET_ASIDE_ROUNDS) return { ok: false, ...viewSyncRefusal(reading) }
    const unedited = new Set(await uneditedSince(copy, inTheWay))
    widening.edited.push(...inTheWay.filter(path => !unedited.has(path)))
  }
}

/** Judges the download, linked projects that come into view included. */
async function weigh({ copy, lines, oldMeaning, yes }: Widening, coming: Coming): Promise<ViewRefused | undefined> {
  coming.bytes += await enteringLinksWeight(copy, oldMeaning, viewMeaning(lines)).catch(() => 0)
  const refusal = downloadRefusal(coming.bytes, await freeBytesFor(copy), yes)
  if (refusal) return refusal
  if (isPublished(copy) && coming.files > 0 && !(await vaultReachable(copy)))
    return { ok: false, code: UNREACHABLE, error: UNREACHABLE_PULL }
  return undefined
}

async function takeIn(widening: Widening, save: string, viewFile: string, coming: Coming): Promise<ViewChange> {
  const { copy, lines, leftoversUnchecked } = widening
  const before = viewFileText(copy)
  const unfit = (await leftOutHere(copy)).length
  const run = await syncWithView(copy, save, viewFile)
  if (!run.ok && viewFileText(copy) === before) {
    const error = `the files could not all be written (${detailOf(run) || 'kelm stopped'}): this copy keeps what it kept before, and what was written stays out of its view until you ask again`
    return putBack(widening, save, { ok: false, code: 'stopped', error })
  }
  setViewRules(copy, lines)
  const setAside = await bringEditsBack(widening, save)
  if (setAside) rememberSetAside(copy, setAside)
  if (viewMeaning(lines).length === 0) clearNarrowed(copy)
  tellTreeChanged(copy)
  const detail = run.ok ? undefined : detailOf(run) || 'kelm ended with an error'
  return {
    ok: true,
    widened: true,
    // The disk may not hold all of them.
    written: coming.files - Math.max(0, (await leftOutHere(copy)).length - unfit),
    bytes: coming.bytes,
    setAside,
    leftoversUnchecked,
    ...(detail ? { note: `this copy's view changed, but kelm ended with an error after writing it: ${detail}` } : {}),
  }
}

function syncWithView(root: string, save: string, viewFile: string): Promise<KelmResult> {
  const args = ['sync', save, '--view', viewFile]
  if (!isPublished(root)) return kelm(root, args, { offline: true, timeoutMs: 1_800_000 })
  const coming = notingWhatComes(root)
  return kelmTransfer(root, args, { scopeTo: repoIdAt(root) ?? undefined, onLine: coming.hear }).finally(coming.end)
}

function moveAside(widening: Widening, paths: string[]): string[] {
  if (paths.length === 0) return []
  const { run, stuck } = setAsideFiles(widening.copy, paths, widening.setAside)
  if (run.files.length > 0) widening.setAside = run
  return stuck
}

/**
 * What the person edited while it was out of view is a change like any other now, unless others changed the file, too:
 * that edit stays aside. So does what they keep to themself, which the next save would send to everybody. Answers what does.
 */
async function bringEditsBack(widening: Widening, save: string): Promise<SetAsideRun | undefined> {
  const { copy, setAside, edited, isNeverShared } = widening
  if (!setAside || edited.length === 0) return setAside
  const same = new Set(await sameSinceNarrowing(copy, edited))
  const free = await untaken(copy, save, setAside.files)
  return restoreSetAside(copy, setAside, path =>
    same.has(path) && !isNeverShared(path, false) ? free.get(path) : undefined,
  )
}

/** Clears up after a widening that came to nothing, and adds to the refusal what had to stay aside. */
async function putBack(widening: Widening, save: string, refusal: ViewRefused): Promise<ViewRefused> {
  const { copy, setAside } = widening
  if (!setAside) return refusal
  const free = await untaken(copy, save, setAside.files)
  const left = restoreSetAside(copy, setAside, path => free.get(path))
  return left ? { ...refusal, error: `${refusal.error}; ${setAsideWords(left)}` } : refusal
}

/** Where nothing stands by now but what a sync has written: a person may save a file again while it is set aside. */
async function untaken(root: string, save: string, files: string[]): Promise<Map<string, string>> {
  const stamps = new Map(files.map(path => [path, fileStamp(join(root, path))]))
  const filled = files.filter(path => lstatAt(join(root, path)))
  const [saved, onDisk] =
    filled.length > 0 ? [await savedHashes(root, save, filled), await diskHashes(root, filled)] : []
  for (const path of filled) {
    const hash = onDisk?.get(path)
    if (hash === undefined || hash !== saved?.get(path)) stamps.delete(path)
  }
  return stamps
}

function detailOf(run: KelmResult): string {
  const { edits = [] } = whyStopped(run.out)
  if (edits.length > 0) return `changed meanwhile: ${firstFew(edits)}`
  return scrubKelm(outputLines(run.out).join('\n')).slice(0, 200)
}
