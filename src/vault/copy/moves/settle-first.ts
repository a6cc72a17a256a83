import { mkdirSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { makerWord } from '../../../base/author-line.ts'
import { fileSha256 } from '../../../base/file-sha256.ts'
import { isHash } from '../../../base/ids.ts'
import { asFields, asList, fieldsOf } from '../../../base/json-of.ts'
import { Refusal, refusedBy } from '../../../base/refused.ts'
import { replaceFile } from '../../../base/replace-file.ts'
import { insideCopy } from '../../../base/stored-path.ts'
import { machineId } from '../../../install/machine-id.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'
import { kelm } from '../../engine/kelm.ts'
import { repoIdAt } from '../../engine/vault-paths.ts'
import { readPosition } from '../../history/position.ts'
import { type ChangedFile, projectStatusQuiet, unsavedPlaces } from '../../history/project-status.ts'
import { vaultBranch } from '../../history/read-branches.ts'
import { parseHistoryJson } from '../../history/save-row.ts'
import { changedPlaces, versionDiffQuiet } from '../../history/version-diff.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { holdingCopy } from '../../turns/holding-copy.ts'
import { besidePath } from '../clashes/beside/free-names.ts'
import {
  endOldSettleFirst,
  endSettleFirst,
  readSettleFirst,
  type SettleFirstRecord,
  writeSettleFirst,
} from '../clashes/beside/settle-first-record.ts'
import { refuseOutOfView } from '../clashes/settle-plan.ts'
import { fileAt } from '../files/file-at.ts'
import { moveInto } from '../files/put-in-place.ts'
import { dropTmp, tmpIn } from '../files/scratch.ts'
import { commitVersion } from '../saves/commit/commit.ts'
import type { PushOutcome } from '../transfer/push-failure.ts'
import { pushNow } from '../transfer/push-now.ts'

const SHARED_LOOK = 500

type SettleFirstAnswer =
  | { ok: boolean; settled: string[]; push: PushOutcome; error?: string; code?: string }
  | WouldClash
  | { ok: false; error: string; code?: string }

type WouldClash = {
  ok: false
  code: 'would_clash'
  error: string
  clashes: string[]
  /** Where the other versions lie, and which files the others deleted. */
  beside: string[]
  against: string
  againstNumber?: number
}

/**
 * A push that meets no clash: what others changed too is first laid beside the person's files. Once they have settled
 * them and ask again, those files are saved and pushed.
 */
export async function settleFirstPush(root: string): Promise<SettleFirstAnswer> {
  try {
    // A new record would not know the copies beside of one that is void, and the next save would take them.
    await holdingCopy(root, async () => ({ ended: endOldSettleFirst(root) }))
    const line = await readLine(root)
    const { clashes, settled, earlier } = await findClashes(root, line)
    refuseOutOfView(root, [...clashes, ...settled])
    if (clashes.length > 0) return await layTheirs(root, line, clashes, settled, earlier)
    if (settled.length > 0) await saveSettled(root, line.newest, settled, earlier)
    const push = await pushNow(root)
    return {
      ok: push.ok,
      settled,
      push,
      ...(push.ok ? {} : { error: push.error ?? 'push failed', ...(push.code ? { code: push.code } : {}) }),
    }
  } catch (error) {
    return refusedBy(error)
  }
}

/** The line of saves that a copy and the vault share. */
type Line = {
  repository: string
  branch: string
  /** The copy's save. */
  here: string
  /** The vault's newest save; empty while it has none. */
  newest: string
  number?: number
  /** The newest save that both hold. */
  shared?: string
}

async function readLine(root: string): Promise<Line> {
  const repository = repoIdAt(root)
  if (!repository || !isPublished(root))
    throw new Refusal(
      'settle first is for a project in the cloud: a project here alone has nothing to settle against',
      'not_published',
    )
  const position = await readPosition(root)
  if (!position?.branchId) throw new Error('could not read which line this copy is on')
  const { status, latest = '', number } = await vaultBranch(repository, position.branchId)
  // What the vault lacks, nobody else has changed there.
  if (status === 404) return { repository, branch: position.branchId, here: position.revision, newest: '' }
  if (status !== 200) throw new Error(`could not read the line's newest save from the vault (${status})`)
  const onVault = await vaultSaves(repository, position.branchId, SHARED_LOOK)
  // Either side may have merged the other's saves beside its own line.
  const known = new Set(
    onVault.flatMap(save => [save.signature, save.parent_other].map(id => String(id).toLowerCase())),
  )
  const run = await kelm(root, ['--json', 'history', String(SHARED_LOOK)], { offline: true, timeoutMs: 600_000 })
  const here = parseHistoryJson(run.out, root).flatMap(({ signature, merge }) => [signature, merge ?? []].flat())
  const shared = here.find(id => known.has(id))
  if (!shared && latest !== '')
    throw new Error('this copy and the vault share no save in their last 500: get up to date first')
  return {
    repository,
    branch: position.branchId,
    here: position.revision,
    newest: latest,
    ...(number === undefined ? {} : { number }),
    shared,
  }
}

type Clashes = { clashes: string[]; settled: string[]; earlier: SettleFirstRecord | null }

/** The files that others and this copy both changed, but for those that the person has settled since. */
async function findClashes(root: string, line: Line): Promise<Clashes> {
  const [theirs, mine] = [await changedByOthers(line), await changedHere(root, line)]
  const earlier = readSettleFirst(root)
  const settled = earlier ? await stillSettled(line, earlier) : []
  const clashes = theirs.filter(
    path => mine.has(path) && !/^\.(?:velloran|quarn)\//.test(path) && !settled.includes(path),
  )
  return { clashes: clashes.sort(), settled: settled.sort(), earlier }
}

async function changedByOthers({ repository, shared, newest, here }: Line): Promise<string[]> {
  if (!shared || !isHash(newest) || newest === here || newest === shared) return []
  const changed = await vaultDiff(repository, shared, newest)
  if (!changed) throw new Error('could not read from the vault what others changed')
  return changed
}

async function changedHere(root: string, { shared, here }: Line): Promise<Set<string>> {
  const changed = new Set<string>()
  if (shared && shared !== here) {
    const diff = await versionDiffQuiet(root, shared, here)
    if (!diff.ok) throw new Error(diff.error || 'could not read what this copy changed')
    for (const path of changedPlaces(diff.files)) changed.add(path)
  }
  for (const path of unsavedPlaces(await unsavedChanges(root))) changed.add(path)
  return changed
}

async function unsavedChanges(root: string): Promise<ChangedFile[]> {
  const status = await projectStatusQuiet(root)
  if (!status.ok) throw new Error(status.error || 'could not read what changed')
  return status.files
}

async function stillSettled({ repository, newest }: Line, earlier: SettleFirstRecord): Promise<string[]> {
  if (newest === '') return []
  if (earlier.against === newest) return [...earlier.paths]
  const landed = await vaultDiff(repository, earlier.against, newest)
  if (!landed) throw new Error('could not read from the vault what landed since you settled')
  return earlier.paths.filter(path => !landed.includes(path))
}

type Theirs = { path: string; scratch: string; deleted: boolean }

/** Lays the vault's versions beside the person's files. Nothing is laid when one of them can't be read. */
async function layTheirs(
  root: string,
  line: Line,
  clashes: string[],
  settled: string[],
  earlier: SettleFirstRecord | null,
): Promise<WouldClash> {
  const by = theirWord((await vaultSaves(line.repository, line.branch, 1))[0])
  const theirs: Theirs[] = []
  try {
    const unread: string[] = []
    for (const path of clashes) {
      const scratch = tmpIn(root, 'theirs')
      const read = await fileAt(root, path, line.newest, scratch, { online: true })
      theirs.push({ path, scratch, deleted: read === 'absent' })
      if (read === 'failed') unread.push(path)
    }
    if (unread.length > 0) throw new Error(`could not bring their version of ${unread.slice(0, 3).join(', ')} down`)

    const besideHash: Record<string, string> = { ...earlier?.besideHash }
    const listed = layFiles(root, theirs, by, besideHash)
    const beside = [...new Set([...(earlier?.beside ?? []), ...Object.keys(besideHash)])]
    const paths = [...new Set([...settled, ...clashes])]
    writeSettleFirst(root, { against: line.newest, paths, beside, besideHash, at: Date.now() })
    return {
      ok: false,
      code: 'would_clash',
      clashes,
      beside: listed,
      against: line.newest,
      ...(line.number === undefined ? {} : { againstNumber: line.number }),
      error: clashWords(clashes, listed),
    }
  } finally {
    dropTmp(...theirs.map(({ scratch }) => scratch))
  }
}

/** Answers how each version is listed for the person; `digests` takes up the copies made. */
function layFiles(root: string, theirs: Theirs[], by: string, digests: Record<string, string>): string[] {
  const taken = new Set<string>()
  const laid = theirs.map(({ path, scratch, deleted }) => {
    const copy = besidePath(root, path, by, digests, taken)
    taken.add(copy.toLowerCase())
    return { path, scratch, deleted, copy, place: insideCopy(root, copy, "their version's place") }
  })
  return laid.map(({ path, scratch, deleted, copy, place }) => {
    if (deleted) return `${path} (they deleted it)`
    digests[copy] = fileSha256(scratch) ?? ''
    moveInto(scratch, place)
    return copy
  })
}

/** A short word for whoever made the vault's newest save. */
function theirWord(save: Record<string, unknown> | undefined): string {
  const author = [save?.author, save?.created_by, save?.creator, save?.by]
    .map(value => (typeof value === 'string' ? value.trim() : ''))
    .find(text => text !== '')
  return makerWord(author ?? '') || 'theirs'
}

function clashWords(clashes: string[], listed: string[]): string {
  const what =
    clashes.length === 1
      ? `${clashes[0]} was changed by someone else too.`
      : `${clashes.length} files were changed by someone else too.`
  const entries = listed.slice(0, 3).join(', ') + (listed.length > 3 ? ', ...' : '')
  return `${what} Their version is beside yours (${entries}): leave yours, copy theirs over it, or combine them, at the path, and do not save; then push with settle first again, which saves the settled files and pushes. Nothing was pushed.`
}

/** Saves the settled files, or a note of the settling when they were saved already. */
async function saveSettled(
  root: string,
  newest: string,
  settled: string[],
  earlier: SettleFirstRecord | null,
): Promise<void> {
  const saved = await holdingCopy(root, async () => {
    const unsaved = await unsavedChanges(root)
    const changed = unsavedPlaces(unsaved.filter(file => unsavedPlaces([file]).some(path => settled.includes(path))))
    const what = settled.length === 1 ? settled[0] : `${settled.length} files`
    const save = await commitVersion(root, `settled ${what} before pushing`, {
      offline: true,
      paths: changed.length > 0 ? changed : [writeNote(root, newest, settled)],
      metadata: { 'velloran.settled': JSON.stringify({ against: newest, paths: settled }) },
    })
    if (!save.ok) throw new Error(`could not save the settled files: ${save.out.trim().slice(0, 300)}`)
    if (earlier) endSettleFirst(root, earlier)
    return save
  })
  if (!saved) throw new Error(`${basename(root)} is still working, try again in a moment`)
}

function writeNote(root: string, against: string, paths: string[]): string {
  const note = `.velloran/settled/${machineId()}.json`
  const file = insideCopy(root, note)
  mkdirSync(dirname(file), { recursive: true })
  replaceFile(file, `${JSON.stringify({ against, paths, at: new Date().toISOString() }, null, 2)}\n`)
  return note
}

/**
 * A branch's newest saves on the vault, newest first, as the vault describes them. Throws the sentence for the person
 * when it won't say.
 */
export async function vaultSaves(
  repository: string,
  branch: string,
  limit: number,
): Promise<Record<string, unknown>[]> {
  const answer = await vaultGet(repository, `history?branch=${branch}&limit=${limit}`)
  if (answer.status !== 200) throw new Error(`could not read the line's saves from the vault (${answer.status})`)
  const { items } = fieldsOf(answer.text)
  return asList(items).map(asFields)
}

/** The paths that differ between two saves on the vault, or null when it can't be read. */
async function vaultDiff(repository: string, from: string, to: string): Promise<string[] | null> {
  const answer = await vaultGet(repository, `diff?from_signature=${from}&to_signature=${to}`).catch(() => null)
  const { changes } = fieldsOf(answer?.text ?? '')
  if (answer?.status !== 200 || !Array.isArray(changes)) return null
  return changes.map(change => String(asFields(change).path ?? '').replace(/^\/+/, '')).filter(path => path !== '')
}
