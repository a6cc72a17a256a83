import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileSha256, sameBytes } from '../../../base/file-sha256.ts'
import { dropEmptyFolders } from '../../../base/files-and-folders.ts'
import { oneAtATime, projectKey } from '../../../base/one-at-a-time.ts'
import { type Refused, refused } from '../../../base/refused.ts'
import { removeWhole } from '../../../base/remove-whole.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { branchMemo, positionMemo } from '../../engine/copy-memos.ts'
import { isListable } from '../../engine/path-args.ts'
import { fileInCurrentSave } from '../../history/files-at-saves/file-in-save.ts'
import { type Position, readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { branchNamed } from '../../history/read-branches.ts'
import { leadsTo } from '../../history/saves-apart.ts'
import { publishedId } from '../../projects/repo-id.ts'
import { otherHistoryWords } from '../../projects/strange-history.ts'
import { unreachedRefusal } from '../../projects/wait-for-cloud.ts'
import { branchNameRefusal } from '../../rules/branch-name.ts'
import { savedHashes } from '../files/file-hashes.ts'
import { fileStamp, replaceUnedited } from '../files/put-in-place.ts'
import { howItStands } from '../standing/how-it-stands.ts'
import { MERGE_FIRST } from '../standing/settled.ts'
import { everyChange, pushToFiles } from './files-to-push.ts'
import { restoreFile } from './restore-file.ts'
import { cloneOf, type Job, saveInClone, workingFolder } from './save-in-clone.ts'

export type PushToOptions = {
  /** Files or changes to send; every change of the copy when absent. */
  only?: readonly string[]
  message?: string
  /** Undo in the copy what was sent. */
  revert?: boolean
}

type PushedTo =
  | {
      ok: true
      branch: string
      /** The branch was made for this. */
      created: boolean
      files: string[]
      number: number | null
      signature: string | null
      /** The save that the new branch started from. */
      base: string | null
      reverted: string[]
    }
  | Refused

const UNPUBLISHED = 'a save to another line of work goes to the vault: push the project once first (`quarn push`)'

/** Saves changed files of a copy onto another branch of the vault; the copy stays on its own. Throws "sign in first". */
export const pushTo = oneAtATime<Parameters<typeof pushToOnce>, PushedTo>(
  'push to a branch',
  pushToOnce,
  (folder, branch) => `${projectKey(folder)}|${branch}`,
)

async function pushToOnce(folder: string, name: string, options: PushToOptions = {}): Promise<PushedTo> {
  const root = resolve(folder)
  const branch = String(name ?? '').trim()
  if (branch === '') return refused('to which line of work? `quarn push --to <branch>`')
  const badName = branchNameRefusal(branch)
  if (badName) return refused(badName)
  const repository = publishedId(root)
  if (!repository) return refused(UNPUBLISHED, 'unpublished')
  const otherHistory = otherHistoryWords(root)
  if (otherHistory) return refused(otherHistory)
  const position = await readPositionNow(root)
  if (!position) return refused(UNREAD_POSITION)
  if (position.branchName === branch)
    return refused(`this copy is on ${branch}: \`quarn push\` sends it`, 'same_branch')
  // Its files have both texts, with marks between them.
  const { merge } = await howItStands(root, 'merge')
  if (merge) return refused(MERGE_FIRST, 'merge_pending')
  const wanted = options.only?.length ? await pushToFiles(root, options.only) : await everyChange(root)
  if (!wanted.ok) return wanted
  const odd = wanted.files.filter(file => !isListable(file))
  if (odd.length > 0) return refused(`${odd.join(', ')} can't be saved by name, so not on another line of work`)
  const unreached = await unreachedRefusal(root)
  if (unreached) return unreached
  const found = await branchNamed(repository, branch)
  if (!found.ok) return found

  const job: Job = {
    root,
    repository,
    branch,
    base: found.id ? null : await baseOf(root, position),
    position,
    files: wanted.files,
    message: options.message?.trim() || messageFor(wanted.files, position.branchName),
    folder: workingFolder(repository),
  }
  try {
    const failure = await saveInClone(job)
    if (failure) return failure
    const made = await readPositionNow(cloneOf(job))
    const reverted = options.revert ? await undoSent(job) : []
    positionMemo.delete(root)
    branchMemo.delete(root)
    return {
      ok: true,
      branch,
      created: job.base !== null,
      files: job.files,
      number: made?.revisionNumber ?? null,
      signature: made?.revision ?? null,
      base: job.base,
      reverted,
    }
  } finally {
    await removeWhole(job.folder)
  }
}

/** A new branch starts from a save that the vault has. */
async function baseOf(root: string, { remote, revision }: Position): Promise<string> {
  return remote && !(await leadsTo(root, revision, remote)) ? remote : revision
}

function messageFor(files: string[], from: string): string {
  return `${files.length === 1 ? files[0] : `${files.length} files`}, from ${from}`
}

/** Takes the copy's files back to its save, but for those that were edited since they were sent. */
async function undoSent(job: Job): Promise<string[]> {
  const sent = await savedHashes(cloneOf(job), undefined, job.files)
  const undone: string[] = []
  for (const file of sent ? job.files : []) {
    const isInSave = sent?.has(file) === true
    if (await undoFile(job, file, isInSave)) undone.push(file)
  }
  return undone
}

async function undoFile(job: Job, file: string, isSent: boolean): Promise<boolean> {
  const { root, position } = job
  const [here, there] = [join(root, file), join(cloneOf(job), file)]
  const isAsSent = () => (existsSync(here) ? isSent && sameBytes(here, there) : !isSent)
  const inSave = await fileInCurrentSave(root, file)
  const seen = fileStamp(here)
  if (inSave === 'unread' || !isAsSent()) return false
  if (inSave === 'held') {
    const known = fileSha256(there)
    return (await restoreFile(root, file, position.revision.toLowerCase(), known ? { known } : {})).ok
  }
  const place = savedPlace(root, file)
  if (!replaceUnedited(root, null, place, seen)) return false
  dropEmptyFolders(root, dirname(place))
  return true
}
