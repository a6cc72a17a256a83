import { existsSync, statSync } from 'node:fs'
import { isAbsolute, join, resolve, sep } from 'node:path'
import { fileSize } from '../../../base/files-and-folders.ts'
import { fieldsOf, words } from '../../../base/json-of.ts'
import { oneAtATime, pathsKey, projectKey } from '../../../base/one-at-a-time.ts'
import type { Refused } from '../../../base/refused.ts'
import { firstFew } from '../../../base/texts.ts'
import { answeredWords } from '../../cloud/ask-cloud.ts'
import { dayOf, UNREACHABLE } from '../../cloud/no-cloud-words.ts'
import { SIGN_IN_FIRST, vaultSend } from '../../cloud/vault-requests.ts'
import { branchMemo } from '../../engine/copy-memos.ts'
import { fullDriveRefusal } from '../../engine/free-space.ts'
import { obliterateOne } from '../../engine/obliterate-one.ts'
import { unstageAll } from '../../engine/stage.ts'
import { hasDot, NO_REPOSITORY, repoIdAt } from '../../engine/vault-paths.ts'
import { fileHistoryPageQuiet } from '../../history/files-at-saves/file-history.ts'
import { forgetShadows } from '../../history/files-at-saves/old-files-cache.ts'
import { dropOpened } from '../../history/files-at-saves/opened-old-files.ts'
import { unreadHistory } from '../../history/here-else-on-vault.ts'
import { readPosition, refreshVersionCount } from '../../history/position.ts'
import { branchGraph } from '../../history/read-branches.ts'
import { inViewTest } from '../../history/view-rules-file.ts'
import { DOT_IGNORE } from '../../never-share/never-share-list.ts'
import { MANIFEST_FILE } from '../../projects/manifest.ts'
import { projectOf, projectsNow } from '../../projects/projects-file.ts'
import { publishedId } from '../../projects/repo-id.ts'
import { unreachedRefusal } from '../../projects/wait-for-cloud.ts'
import { tellsOfClashes } from '../../rules/own-folders.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { fileAt, isErasedAt } from '../files/file-at.ts'
import { withScratch } from '../files/scratch.ts'
import { commitVersion } from '../saves/commit/commit.ts'
import { unsettledWords } from '../standing/settled.ts'
import { pushNow } from '../transfer/push-now.ts'
import {
  type ObliterateReport,
  type ObliterateTold,
  obliterateNothingDone,
  obliterateTold,
  sharedTextWords,
} from './obliterate-report.ts'
import { vaultJob } from './vault-job.ts'

const OURS = new Set([DOT_IGNORE, MANIFEST_FILE])

const POLL = { everyMs: 2000, atMostMs: 30 * 60_000 }

const VERSIONS_MOST = 5000

/** What was done so far, also when a later step was refused. */
type Done = {
  paths?: string[]
  cloud?: ObliterateReport
  /** Pieces removed from the store of this copy. */
  local?: number
  saved?: boolean
  /** The files were gone from the folder already; only their deletion was saved. */
  earlier?: true
  pushed?: boolean
}

type Obliterated = { ok: boolean; error?: string; code?: string } & Done & ObliterateTold

/** Takes files out of every save of a project, here and on the vault. Throws "sign in first" when that can't be asked. */
export const obliterateFile = oneAtATime(
  'obliterate',
  obliterateFileOnce,
  (folder, paths) => `${projectKey(folder)}|${pathsKey(paths)}`,
)

async function obliterateFileOnce(folder: string, named: readonly string[]): Promise<Obliterated> {
  const root = resolve(folder)
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  const paths = [...new Set(named.map(path => pathInProject(String(path), sep)).filter(path => path !== ''))]
  if (paths.length === 0) return { ok: false, error: 'which file?' }
  if (paths.some(path => isAbsolute(path) || path.split('/').includes('..')))
    return { ok: false, error: "name files from the project's root" }
  // The engine erases what a folder held from the saves, and would leave its files here for the next one.
  const aFolder = paths.find(path => existsSync(join(root, path)) && statSync(join(root, path)).isDirectory())
  if (aFolder !== undefined) return { ok: false, error: `${aFolder} is a folder: name its files` }
  // Every copy writes these again, and could send nothing any more.
  const ours = paths.find(path => OURS.has(path) || tellsOfClashes(path))
  if (ours !== undefined)
    return { ok: false, error: `Velloran keeps ${ours} itself: change what stands in it, and nothing was erased` }
  const isHere = inViewTest(root)
  const outside = paths.find(path => !isHere(path))
  if (outside !== undefined) {
    const error = `${outside} is outside what this copy takes in, so no save would delete it: take it in first (\`quarn sparse-checkout add\`), then erase it`
    return { ok: false, code: 'out_of_view', error }
  }
  const full = await fullDriveRefusal(root)
  if (full) return { ok: false, error: full }
  // The vault would erase it, and this copy could not follow.
  const unread = await unreadHistory(root)
  if (unread) return { ok: false, error: unread }
  const repository = publishedId(root)
  const unreached = repository && (await unreachedRefusal(root))
  if (unreached) return unreached
  const unsettled = await unsettledWords(root, { paths, needsNewest: true })
  if (unsettled) return { ok: false, code: 'not_settled', error: `${unsettled}, then erase it: nothing was erased` }
  const vault = repository ? await obliterateOnVault(repository, paths) : { ok: true as const, report: undefined }
  if (!vault.ok) return vault
  const { report } = vault
  const here = await obliterateHere(root, paths, report)
  if (!here.ok) return here
  const { told, noPurgerOnly } = obliterateTold(report, paths)
  const ofCopy = repository
    ? [told.warning]
    : [here.stayedPieces ? sharedTextWords() : undefined, heldByDeletedCopy(root)]
  const warning = [...ofCopy, await listedElsewhere(root, paths)].filter(Boolean).join('; ')
  const done = { ...here, ...told, ...(warning && { warning }) }
  if (!repository) return { ...done, pushed: false }
  const push = await pushNow(root)
  if (push.ok) return { ...done, pushed: true, ...(noPurgerOnly ? { code: 'no_purger' } : {}) }
  const error = `obliterated and saved here, but the push failed: ${push.error || push.outcome}; push again`
  return { ...done, ok: false, code: 'push_failed', error }
}

/** The deletion is saved on the copy's own branch alone: tells which others still name one of the files. */
async function listedElsewhere(root: string, paths: string[]): Promise<string | undefined> {
  const here = (await readPosition(root))?.branchName
  const branches: string[] = []
  for (const [name, { latest, remoteLatest }] of await branchGraph(root)) {
    const newest = latest ?? remoteLatest
    if (name === here || !newest) continue
    for (const path of paths)
      if (!branches.includes(name) && (await isErasedAt(root, path, newest))) branches.push(name)
  }
  if (branches.length === 0) return undefined
  const [lists, it] = [branches.length === 1 ? 'lists' : 'list', paths.length === 1 ? 'it' : 'them']
  return `${firstFew(branches)} still ${lists} ${it}, without a text: delete ${it} there, too`
}

/** A deleted cloud copy can't be asked to erase anything, and may come back. */
function heldByDeletedCopy(root: string): string | undefined {
  const until = projectOf(projectsNow(), root)?.cloudDeletedUntil ?? 0
  if (until <= Date.now()) return undefined
  return `the deleted cloud copy still holds it and can come back until ${dayOf(until)}: after \`quarn restore\`, obliterate it again`
}

async function obliterateOnVault(
  repository: string,
  paths: string[],
): Promise<{ ok: true; report: ObliterateReport } | Refused> {
  const asked = await vaultSend(repository, 'POST', 'obliterate', { paths }).catch(unlessSignedOut)
  if (!asked) return wentAway()
  const { run, code, message } = fieldsOf(asked.text)
  if (asked.status !== 200 || typeof run !== 'string' || run === '') {
    const refusal = words(code) ?? (asked.status === 403 ? 'needs_manage' : undefined)
    const error = words(message) ?? answeredWords(asked)
    return { ok: false, error, code: refusal }
  }
  const job = await vaultJob<ObliterateReport>(repository, run, POLL)
  if (job.status === 'running') return job.isSilent ? wentAway() : stillRunning(run, job.waiting)
  if (job.status !== 'complete') {
    const why = job.error ? ` (${job.error})` : ''
    const error = `the vault's obliterate ${run} ${job.status} before it finished${why}: obliterate again to finish it; if it stops the same way, tell support (nothing here was changed)`
    return { ok: false, error }
  }
  const report = { ...job.report, run }
  if (!obliterateNothingDone(report)) return { ok: true, report }
  const error = `the vault did not obliterate it: ${report.incomplete} (nothing here was changed)`
  return { ok: false, code: report.incompleteCode || 'obliterate_incomplete', error }
}

function unlessSignedOut(error: Error): undefined {
  if (error.message === SIGN_IN_FIRST) throw error
}

/** It may have heard what it was asked for. */
function wentAway(): Refused {
  const error =
    'the cloud went away before it could say that all is erased there: run this again once it is back, which finishes it here (nothing here was changed yet)'
  return { ok: false, code: UNREACHABLE, error }
}

function stillRunning(run: string, waiting: string | undefined): Refused {
  if (waiting)
    return {
      ok: false,
      code: 'obliterate_waiting',
      error: `the vault's obliterate ${run} is ${waiting}; it goes on by itself once that one ends. Run this again then to finish it here (nothing here was changed yet)`,
    }
  const error = `the vault's obliterate ${run} is still running; it may wait up to a day for a cleanup that holds the project. Run this again once it is done to finish it here (nothing here was changed yet)`
  return { ok: false, error }
}

/** Removes the content from this copy's store, and saves that the files are gone. */
async function obliterateHere(
  root: string,
  paths: string[],
  report: ObliterateReport | undefined,
): Promise<Obliterated> {
  const done: Done = { paths, cloud: report, local: 0 }
  const refused = (error: string) => ({
    ok: false,
    error: `${report ? 'gone from the cloud, but ' : ''}${error}`,
    ...done,
  })
  const erased = await holdingCopy(root, async (): Promise<Obliterated> => {
    const onDisk = paths.filter(path => existsSync(join(root, path)))
    for (const path of paths) {
      const run = await obliterateOne(root, '--path', join(root, path))
      if (run.done) done.local!++
      // A file gone from the folder may be one that this copy never had, when the cloud knew it.
      else if (!report || onDisk.includes(path))
        return refused(`this copy could not obliterate ${path}: ${oneLine(run.said)}`)
    }
    for (const { hash, context } of report?.found ?? [])
      if ((await obliterateOne(root, '--address', `${hash}-${context}`)).done) done.local!++
    // The vault's report tells the same of a published project.
    const stayedPieces = report ? 0 : await stillSaved(root, paths)
    branchMemo.delete(root)
    await forgetShadowsOf(root)
    const saved = await saveDeletion(root, paths)
    if (!saved.ok) return { ok: false, error: saved.error, ...done }
    await refreshVersionCount(root)
    return {
      ok: true,
      ...done,
      saved: saved.made,
      ...(saved.made && onDisk.length === 0 ? { earlier: true } : {}),
      ...(stayedPieces > 0 ? { stayedPieces } : {}),
    }
  })
  return erased ?? refused('this copy is still working: obliterate again to finish it here')
}

/** How many of these files some save still gives with a text that they had. */
async function stillSaved(root: string, paths: string[]): Promise<number> {
  const isGiven = async (path: string, scratch: string) => {
    const { entries } = await fileHistoryPageQuiet(root, path, { limit: VERSIONS_MOST, gone: true, local: true })
    let place = path
    for (const { signature, fromPath } of entries) {
      if ((await fileAt(root, place, signature, scratch)) === 'written' && fileSize(scratch) > 0) return true
      place = fromPath ?? place
    }
    return false
  }
  return withScratch(root, 'erased', async scratch => {
    let count = 0
    for (const path of paths) if (await isGiven(path, scratch)) count++
    return count
  })
}

/** Old files that were shown lie on this computer, by copy: the project may have several here. */
async function forgetShadowsOf(root: string): Promise<void> {
  const repository = repoIdAt(root)
  const copies = projectsNow().projects.filter(({ path }) => repository !== null && repoIdAt(path) === repository)
  for (const copy of new Set([root, ...copies.map(({ path }) => path)])) {
    await dropOpened(copy)
    try {
      forgetShadows(copy)
    } catch (error) {
      // Another program holds one open.
      console.warn(`[obliterate] ${copy}: an old file kept to be shown again stays: ${(error as Error).message}`)
    }
  }
}

async function saveDeletion(
  root: string,
  paths: string[],
): Promise<{ ok: true; made: boolean } | { ok: false; error: string }> {
  await unstageAll(root)
  const save = await commitVersion(root, `obliterate ${paths.join(', ')}`, {
    offline: true,
    paths,
  })
  if (save.ok || save.noSave === 'nothing new') return { ok: true, made: save.ok }
  return { ok: false, error: `obliterated, but the save of the delete failed: ${oneLine(save.out)}` }
}

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim().slice(0, 300)
}
