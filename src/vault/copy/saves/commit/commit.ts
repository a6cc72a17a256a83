import { join, sep } from 'node:path'
import { isFolder, lstatAt } from '../../../../base/files-and-folders.ts'
import { noteId } from '../../../../base/process-notes.ts'
import { firstFew, lastLine, SLASHES_AT_END } from '../../../../base/texts.ts'
import { agentName } from '../../../../install/agent-names.ts'
import { commitIdentity } from '../../../../install/author.ts'
import { aiTag } from '../../../../install/detected-agent.ts'
import { asPrinted, copyStatus, stagedFiles } from '../../../engine/copy-status.ts'
import { kelm } from '../../../engine/kelm.ts'
import type { KelmResult } from '../../../engine/kelm-result.ts'
import { type CommitRun, commitRun, type SaveMade } from '../../../engine/output/commit-output.ts'
import { isListable, withPathList } from '../../../engine/path-args.ts'
import { unstageByName } from '../../../engine/stage.ts'
import { LONG_WORK_MS } from '../../../engine/time-limits.ts'
import { repoIdAt } from '../../../engine/vault-paths.ts'
import { hereElseOnVault } from '../../../history/here-else-on-vault.ts'
import { type Position, readPosition, readPositionNow } from '../../../history/position.ts'
import { unsavedHere, unsavedPlaces } from '../../../history/project-status.ts'
import { neverSharedByName } from '../../../never-share/is-never-shared.ts'
import { walkFiles } from '../../../never-share/local-walk.ts'
import { lockEssentials } from '../../../never-share/lock-block.ts'
import { hasUnreadHeld, setUnreadHeld } from '../../../never-share/private-keys.ts'
import { filledTest } from '../../../projects/project-links.ts'
import { recordAt } from '../../../projects/projects-file.ts'
import { underNamed } from '../../../rules/path-in-project.ts'
import { notSaved } from './commit-refusal.ts'
import { holdPrivateKeys } from './hold-private-keys.ts'

type CommitOptions = {
  timeoutMs?: number
  offline?: boolean
  /** Project paths: only these are saved. */
  paths?: readonly string[] | undefined
  /** Those of them that leave the project. */
  leaving?: readonly string[] | undefined
  /** Further metadata of the save, as keys and values. */
  metadata?: Record<string, string>
}

/** One save of everything staged, or of the named paths only. Private keys stay out of it. */
export async function commitVersion(root: string, message: string, options: CommitOptions = {}): Promise<CommitRun> {
  const unlinked = recordAt(root)?.linksToPutBack
  if (unlinked && unlinked.of !== repoIdAt(root))
    return notSaved('its subprojects are not linked to its new history yet (`quarn republish` goes on with that)')
  const holdId = noteId()
  const commit = () => commitHoldingKeys(root, holdId, message, options)
  try {
    return await (options.paths ? commitNamed(root, options.paths, options.leaving, commit) : commit())
  } finally {
    await releaseUnread(root, holdId)
  }
}

async function commitNamed(
  root: string,
  paths: readonly string[],
  leaving: readonly string[] | undefined,
  commit: () => Promise<CommitRun>,
): Promise<CommitRun> {
  const names = paths.map(namedPath)
  const odd = names.filter(name => !isListable(name))
  if (odd.length > 0) return notSaved(`${odd.join(', ')} can't be saved by name: save every change`)
  const status = await copyStatus(root)
  if (!status.ok) return notSaved(`what is staged could not be read (${lastLine(status.out, 200)})`)
  // A merge is saved whole or not at all, whatever a save names.
  if (status.clashing.length > 0)
    return { ok: false, out: 'Commit failed: files are still in conflict', noSave: 'files clash' }
  const isNamed = underNamed(names)
  const others = await withoutLinks(
    root,
    status.staged.filter(path => !isNamed(path)),
  )
  if (others.length > 0) return { ok: false, out: stagedOthersWords(others) }
  return withPathList(names.map(orWhole), async list => {
    const why = await whyNotStaged(root, names, list, leaving)
    const saved = why === undefined ? await commit() : notSaved(why)
    if (!saved.ok) await kelm(root, ['unstage', '--targets', list], { offline: true })
    return saved
  })
}

/** Stages the files named, those of them that leave the project as deleted. Answers why they can't be saved so. */
async function whyNotStaged(
  root: string,
  names: readonly string[],
  list: string,
  leaving: readonly string[] | undefined,
): Promise<string | undefined> {
  const staged = await stageNamed(root, names, list)
  if (!staged.ok) return `the files named could not be staged (${lastLine(staged.out, 200)})`
  const written = await writtenAnew(root, leaving)
  if (written.length === 0) return undefined
  return `a program wrote to ${firstFew(written)} meanwhile, and it would still be shared: end that program first`
}

/** A folder that stands at the place of a deleted file was never named: the engine would take all that lies in it. */
async function stageNamed(root: string, names: readonly string[], list: string): Promise<KelmResult> {
  const staged = await stageTargets(root, list)
  const folders = names.filter(name => name !== '' && isFolder(join(root, name)))
  const unsaved = staged.ok && folders.length > 0 ? await unsavedHere(root) : []
  if (!unsaved) return { ok: false, out: 'what changed could not be read' }
  const wereFiles = new Set(unsaved.flatMap(({ rel, change, from }) => [from, change === 'D' ? rel : undefined]))
  const replaced = folders.filter(name => wereFiles.has(name))
  if (replaced.length === 0) return staged
  const isNamed = underNamed(names.filter(name => !replaced.includes(name)))
  const notNamed = replaced
    .flatMap(folder => walkFiles(root, folder, neverSharedByName(root)))
    .filter(path => !isNamed(path))
  return notNamed.length > 0 ? unstageByName(root, notNamed) : staged
}

/** Files that were to leave the project, and that a program has made anew since they were taken away for that. */
async function writtenAnew(root: string, leaving: readonly string[] = []): Promise<string[]> {
  if (leaving.length === 0) return []
  const staged = new Set(stagedFiles((await copyStatus(root)).out))
  return leaving.filter(path => staged.has(asPrinted(path)))
}

/**
 * Folders that another project fills, or no longer does, are staged as long as no save says so. They are no files that
 * somebody chose, and no list of changes has them: they go with whatever is saved next.
 */
async function withoutLinks(root: string, staged: string[]): Promise<string[]> {
  if (staged.length === 0) return staged
  const isFilled = await filledTest(root)
  const unsaved = await unsavedHere(root)
  const isUnsaved = underNamed(unsaved ? unsavedPlaces(unsaved) : [''])
  return staged.filter(path => !isFilled(path) && (isUnsaved(path) || lstatAt(join(root, path))))
}

function namedPath(path: string): string {
  return path.replaceAll(sep, '/').replace(/^\.\//, '').replace(SLASHES_AT_END, '')
}

function orWhole(path: string): string {
  return path || '.'
}

function stagedOthersWords(others: readonly string[]): string {
  return `you have staged files: save them first, or name them in this save (${firstFew(others, 5)}); nothing was saved`
}

/** Stages the paths that a list file names as they are on disk now. */
export function stageTargets(root: string, list: string): Promise<KelmResult> {
  const args = ['stage', '--scan', '--targets', list]
  return hereElseOnVault(root, offline => kelm(root, args, { offline, timeoutMs: LONG_WORK_MS }))
}

async function commitHoldingKeys(
  root: string,
  holdId: string,
  message: string,
  options: CommitOptions,
): Promise<CommitRun> {
  // Asked at once for what the save itself needs to know next.
  const [held] = await Promise.all([holdPrivateKeys(root, holdId), readPosition(root)])
  return held.ok ? commitStaged(root, message, options) : held
}

/** Makes the save of what is staged now, with its author and its metadata. */
async function commitStaged(root: string, message: string, options: CommitOptions): Promise<CommitRun> {
  const { offline = false, timeoutMs } = options
  const marks = Object.entries({ ...saveTag(), ...options.metadata })
  const before = await readPosition(root)
  const commit = async (flags: string[]) => {
    const args = ['--identity', commitIdentity(), 'commit', message, '--non-interactive', ...flags]
    const run = (away: boolean) => kelm(root, args, { offline: away, timeoutMs })
    return commitRun(await (offline ? hereElseOnVault(root, run) : run(false)))
  }
  let saved = await commit(marks.flatMap(mark => ['--metadata', ...mark]))
  if (saved.noSave === 'takes no metadata') {
    // An older engine takes the marks before the save.
    const args = ['revision', 'metadata', 'set', ...marks.flat()]
    const marked = await kelm(root, args, { offline })
    if (!marked.ok) {
      const why = lastLine(marked.out, 200)
      return { ok: false, out: `The save was not made: its AI tag could not be recorded (${why}). Try again.` }
    }
    saved = await commit([])
  }
  // An engine that died before it could answer is asked a second time, when its save may have been made.
  const made = saved.noSave === 'nothing new' ? await saveSince(root, before) : undefined
  if (made) return { ok: true, out: '', save: made }
  if (!saved.ok && marks.length > 0) await clearMarks(root, offline)
  return saved
}

async function saveSince(root: string, before: Position | null): Promise<SaveMade | undefined> {
  const now = await readPositionNow(root)
  const isNew = before ? now?.revision !== before.revision : now?.revisionNumber === 1
  return now && isNew ? { number: now.revisionNumber, signature: now.revision } : undefined
}

async function clearMarks(root: string, offline: boolean): Promise<void> {
  const cleared = await kelm(root, ['revision', 'metadata', 'clear'], { offline })
  if (cleared.ok) return
  console.warn(`[ai-tag] the staged AI tag of a failed save was not cleared: ${lastLine(cleared.out, 200)}`)
}

/** Files held out because they could not be read are tried again at the next save. */
async function releaseUnread(root: string, holdId: string): Promise<void> {
  if (!hasUnreadHeld(root, holdId)) return
  try {
    setUnreadHeld(root, holdId, [])
    await lockEssentials(root)
  } catch {}
}

/** The metadata by which a save made in this process says whether a person or an agent made it, and which agent. */
function saveTag(): Record<string, string> {
  return aiTag(process.env, agentName) ?? {}
}
