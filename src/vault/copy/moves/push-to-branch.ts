import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileSha256, sameBytes } from '../../../base/file-sha256.ts'
import { dropEmptyFolders, isFolder, lstatAt } from '../../../base/files-and-folders.ts'
import { oneAtATime, projectKey } from '../../../base/one-at-a-time.ts'
import { type Refused, refused } from '../../../base/refused.ts'
import { removeWhole } from '../../../base/remove-whole.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { vaultHost } from '../../../install/vault-host.ts'
import { keptOrigins } from '../../cloud/origins.ts'
import { branchMemo, positionMemo } from '../../engine/copy-memos.ts'
import { kelm } from '../../engine/kelm.ts'
import { hasFailed, type KelmResult } from '../../engine/kelm-result.ts'
import { scrubKelm } from '../../engine/output/error-words.ts'
import { isListable, withPathList } from '../../engine/path-args.ts'
import { fileInCurrentSave } from '../../history/files-at-saves/file-in-save.ts'
import { type Position, readPositionNow, UNREAD_POSITION } from '../../history/position.ts'
import { branchNamed } from '../../history/read-branches.ts'
import { leadsTo } from '../../history/saves-apart.ts'
import { DOT_IGNORE } from '../../never-share/never-share-list.ts'
import { publishedId } from '../../projects/repo-id.ts'
import { otherHistoryWords } from '../../projects/strange-history.ts'
import { unreachedRefusal } from '../../projects/wait-for-cloud.ts'
import { branchNameRefusal } from '../../rules/branch-name.ts'
import { viewRulesFor } from '../../rules/view-lines.ts'
import { savedHashes } from '../files/file-hashes.ts'
import { fileStamp, replaceUnedited } from '../files/put-in-place.ts'
import { commitVersion, stageTargets } from '../saves/commit/commit.ts'
import { heldBackOf } from '../saves/commit/hold-private-keys.ts'
import { howItStands } from '../standing/how-it-stands.ts'
import { MERGE_FIRST } from '../standing/settled.ts'
import { everyChange, pushToFiles, refusedSecrets } from './files-to-push.ts'
import { restoreFile } from './restore-file.ts'

const LEFT_BEHIND_MS = 24 * 60 * 60_000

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
  if (!repository) {
    const error = 'a save to another line of work goes to the vault: push the project once first (`quarn push`)'
    return { ok: false, code: 'unpublished', error }
  }
  const otherHistory = otherHistoryWords(root)
  if (otherHistory) return refused(otherHistory)
  const position = await readPositionNow(root)
  if (!position) return refused(UNREAD_POSITION)
  if (position.branchName === branch)
    return { ok: false, code: 'same_branch', error: `this copy is on ${branch}: \`quarn push\` sends it` }
  // Its files have both texts, with marks between them.
  const { merge } = await howItStands(root, 'merge')
  if (merge) return { ok: false, code: 'merge_pending', error: MERGE_FIRST }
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

type Job = {
  root: string
  repository: string
  branch: string
  /** The save from which to make the branch; null when the vault has it. */
  base: string | null
  /** Where the copy stood. */
  position: Position
  files: string[]
  message: string
  /** Holds the temporary copy while the run lasts. */
  folder: string
}

/** A folder of the run's own. What a killed run left behind goes after a day. */
function workingFolder(repository: string): string {
  const runs = join(vaultHost().userDataDir(), 'push-to')
  mkdirSync(runs, { recursive: true, mode: 0o700 })
  for (const name of readdirSync(runs)) {
    const run = join(runs, name)
    const madeAt = statSync(run, { throwIfNoEntry: false })?.mtimeMs ?? Date.now()
    if (Date.now() - madeAt > LEFT_BEHIND_MS) rmSync(run, { recursive: true, force: true })
  }
  return mkdtempSync(join(runs, `${repository.slice(0, 12)}-${Date.now().toString(36)}-`))
}

function cloneOf({ folder }: Job): string {
  return join(folder, 'copy')
}

/** A new branch starts from a save that the vault has. */
async function baseOf(root: string, { remote, revision }: Position): Promise<string> {
  return remote && !(await leadsTo(root, revision, remote)) ? remote : revision
}

function messageFor(files: string[], from: string): string {
  return `${files.length === 1 ? files[0] : `${files.length} files`}, from ${from}`
}

/** Makes the save in a copy of its own that holds these files alone, and sends it. Answers what went wrong. */
async function saveInClone(job: Job): Promise<Refused | undefined> {
  const clone = cloneOf(job)
  const got = await makeClone(job)
  // Begun where the vault has no save, the branch would hold these files alone.
  if (!got.ok && job.base !== null && !job.position.remote)
    return refused(`${job.position.branchName} was not sent yet: push it first (\`quarn push\`), then ask again`)
  if (!got.ok) return refused(`the line of work could not be read from the vault: ${said(got)}`)
  if (job.base !== null) {
    const made = await kelm(clone, ['branch', 'create', job.branch])
    if (hasFailed(made)) return refused(`the line of work could not be made: ${said(made)}`)
    const taken = await kelm(clone, ['branch', 'switch', job.branch], { offline: true })
    if (hasFailed(taken)) return refused(`the new line of work could not be taken: ${said(taken)}`)
  }

  // A folder may have taken the place of a file, or the other way round: what is gone goes first.
  const isHere = (file: string) => lstatAt(join(job.root, file))?.isFile() === true
  for (const file of job.files.toSorted((a, b) => Number(isHere(a)) - Number(isHere(b)))) {
    if (isHere(file) && isFolder(savedPlace(clone, file)))
      return refused(`${file} is a file here and a folder on ${job.branch}: rename it here, then ask again`)
    bring(job, file)
  }
  // What is never shared is judged by this copy's rules, not by those of the other branch.
  if (!job.files.includes(DOT_IGNORE)) bring(job, DOT_IGNORE)
  const staged = await withPathList(job.files, list => stageTargets(clone, list))
  if (hasFailed(staged)) return refused(`the files could not be staged: ${said(staged)}`)
  const saved = await commitVersion(clone, job.message)
  const secret = heldBackOf(clone)?.keys ?? []
  if (secret.length > 0) return refusedSecrets(secret)
  if (saved.noSave === 'nothing new') {
    const error = `${job.branch} already holds those files as this copy has them: nothing to save`
    return { ok: false, code: 'nothing', error }
  }
  if (!saved.ok) return refused(`the save was not made: ${said(saved)}`)
  const pushed = await kelm(clone, ['push'], { repoHint: job.repository })
  return hasFailed(pushed)
    ? refused(`the save was made but not pushed: ${scrubKelm(pushed.out).slice(0, 300)}`)
    : undefined
}

function makeClone(job: Job): Promise<KelmResult> {
  const { folder, repository, branch, base, files } = job
  const view = join(folder, 'view.txt')
  // A view takes a backslash for "/". Where it is part of a name, "?" stands for it.
  const names = new Set([...files, ...files.map(path => path.replaceAll('\\', '?'))])
  writeFileSync(view, viewRulesFor([...names].map(path => ({ path }))))
  const at = base === null ? ['--branch', branch] : ['--revision', base]
  const address = `${keptOrigins().vault}/${repository}`
  return kelm(folder, ['clone', address, cloneOf(job), '--view', view, ...at], {
    repoHint: repository,
  })
}

function said({ out }: KelmResult): string {
  return scrubKelm(out).slice(0, 240)
}

/** Makes a file of the temporary copy what it is in the person's own; gone when it is gone there. */
function bring(job: Job, file: string): void {
  const from = join(job.root, file)
  const to = savedPlace(cloneOf(job), file)
  if (lstatAt(from)?.isFile()) {
    mkdirSync(dirname(to), { recursive: true })
    copyFileSync(from, to)
  } else if (lstatAt(to)) {
    rmSync(to, { force: true })
    dropEmptyFolders(cloneOf(job), dirname(to))
  }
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
