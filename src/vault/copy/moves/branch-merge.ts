import { resolve } from 'node:path'
import { refused } from '../../../base/refused.ts'
import { commitIdentity } from '../../../install/author.ts'
import { branchMemo } from '../../engine/copy-memos.ts'
import type { BranchAnswer } from '../../engine/history-records.ts'
import { kelm } from '../../engine/kelm.ts'
import { scrubKelm } from '../../engine/output/error-words.ts'
import { outputLines } from '../../engine/output/output-lines.ts'
import { syncRun } from '../../engine/output/sync-output.ts'
import { hasDot, NO_REPOSITORY } from '../../engine/vault-paths.ts'
import { branchesOf } from '../../history/branches.ts'
import { readBranchListVault } from '../../history/read-branches.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { unreachedRefusal } from '../../projects/wait-for-cloud.ts'
import { holdingCopy, STILL_WORKING, TURN_WAIT_MS } from '../../turns/holding-copy.ts'
import { noteStatus } from '../../turns/runtime.ts'
import { sendingAlone } from '../../turns/sending.ts'
import { type Clash, detectConflict } from '../clashes/merging/detect-conflict.ts'
import { unsettledWords } from '../standing/settled.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { saveFirstWords } from '../transfer/files-in-the-way.ts'
import { pastObstacles } from '../transfer/past-obstacles.ts'
import { pushNow } from '../transfer/push-now.ts'
import { pushBranch } from '../transfer/push-with-merge.ts'
import { noteWayBack, switchBranch } from './branch-switch.ts'

/** `aside` tells where files went that were in the way of others' while the branches were sent. */
type MergeAnswer = MergedOrNot & { aside?: string }
type MergedOrNot =
  /** `target` is the branch the copy stands on; `upToDate` tells that it held all of the other. */
  | { ok: true; target: string; superposed?: string[]; detail?: string; upToDate?: boolean }
  | { ok: false; target?: string; code?: string; conflictFiles?: string[]; error: string }

/** Merges another branch into the one the copy stands on. The engine reads both from the vault. */
export async function mergeBranch(folder: string, branch: string, message?: string): Promise<MergeAnswer> {
  const aside: string[] = []
  const merged = await mergeSent(folder, branch, message, aside)
  return aside.length > 0 ? { ...merged, aside: aside.join('\n') } : merged
}

async function mergeSent(
  folder: string,
  branch: string,
  message: string | undefined,
  aside: string[],
): Promise<MergedOrNot> {
  const root = resolve(folder)
  if (!hasDot(root)) return refused(NO_REPOSITORY)
  if (!isPublished(root))
    return refused(
      'merging needs the project in the cloud: the engine resolves both versions there. Push it first (`quarn push`).',
    )
  await awaitOurPush(root)
  const name = branch.trim()
  if (name === '') return refused('merge which version?')
  const list = await branchesWith(root, name)
  if (!list.ok) return refused(list.error)
  const target = list.branches.find(({ current }) => current)?.name
  if (!target) return refused('could not tell which version this copy is on')
  if (name.startsWith('-') || !list.branches.some(known => known.name === name))
    return refused(`no version called ${name}`)
  if (name === target) return refused(`${name} is the version this copy is on`)
  const unsettled = await unsettledWords(root)
  if (unsettled) return { ok: false, target, error: unsettled }
  const unreached = await unreachedRefusal(root)
  if (unreached) return { ...unreached, target }

  const notPushed = (await tipsOnVault(root, [target, name])) ? null : await pushBoth(root, target, name, aside)
  if (notPushed) return { ok: false, target, error: notPushed }
  const merged = await mergeHere(root, target, name, message?.trim() || `Merge ${name} into ${target}`, aside)
  if (!merged.ok) return merged
  const failure = await pushStep(root, `pushing ${target}`, aside)
  return failure ? { ok: false, target, error: failure } : merged
}

/** The copy's branches. One that others made lately stands in the vault's own list alone. */
async function branchesWith(root: string, name: string): Promise<BranchAnswer> {
  const known = await branchesOf(root)
  if (!known.ok || known.branches.some(branch => branch.name === name)) return known
  branchMemo.delete(root)
  return branchesOf(root, true)
}

/** Whether each branch's newest save here is also the vault's newest. */
export async function tipsOnVault(root: string, branches: string[]): Promise<boolean> {
  try {
    const { graph } = await readBranchListVault(root)
    return branches.every(name => {
      const { latest, remoteLatest } = graph.get(name) ?? {}
      return latest !== undefined && latest === remoteLatest
    })
  } catch {
    return false
  }
}

/** The failure of a push, or null when it went through. */
async function pushStep(root: string, what: string, aside: string[]): Promise<string | null> {
  const push = await pushNow(root)
  if (push.aside) aside.push(push.aside)
  return push.ok ? null : `${what}: ${push.error ?? 'push failed'}`
}

/** Brings both branches to the vault. */
async function pushBoth(root: string, target: string, name: string, aside: string[]): Promise<string | null> {
  const first = await pushStep(root, `pushing ${target}`, aside)
  if (first) return first
  const other = await sendingAlone(root, () => pushBranch(root, name), TURN_WAIT_MS)
  return other?.ok && !other.accepted ? null : pushThere(root, target, name, aside)
}

/** What others have sent to that branch, too, only a copy that stands on it can merge. Whatever happens there, this one comes back. */
async function pushThere(root: string, target: string, name: string, aside: string[]): Promise<string | null> {
  const back = noteWayBack(root, target)
  const there = await switchBranch(root, name)
  if (!there.ok) {
    back.end()
    return `switching to ${name}: ${there.error}`
  }
  if (there.aside) aside.push(there.aside)
  const second = await pushStep(root, `pushing ${name}`, aside)
  const returned = await switchBranch(root, target)
  if (returned.ok) back.end()
  else back.leave()
  return second ?? (returned.ok ? null : `returning to ${target}: ${returned.error}`)
}

/** The merge and the look at its clashes hold the project's slot; the pushes around them take it themselves. */
async function mergeHere(
  root: string,
  target: string,
  name: string,
  message: string,
  aside: string[],
): Promise<MergedOrNot> {
  const merged = await holdingCopy<MergedOrNot>(root, async runtime => {
    const args = ['--identity', commitIdentity(), 'branch', 'merge', name, '--message', message]
    const run = await pastObstacles(root, async () => syncRun(await kelm(root, args)))
    if (run.aside) aside.push(run.aside)
    const mayClash = run.ok ? run.filesClash : run.mayHaveClashed
    const clash: Clash = mayClash ? await detectConflict(root, runtime) : { found: 'none' }
    if (clash.found === 'kept') return { ok: true, target, ...superposedWords(clash.paths) }
    if (clash.found === 'none') {
      if (run.ok) return { ok: true, target, detail: lastLines(run.out), upToDate: run.alreadyThere }
      return { ok: false, target, error: (await saveFirstWords(root, run.edits)) ?? scrubKelm(run.out).slice(0, 240) }
    }
    const conflictFiles = clash.files
    const list = conflictFiles.length > 0 ? `: ${conflictFiles.slice(0, 3).join(', ')}` : ''
    const words = `${name} and ${target} changed the same file${conflictFiles.length === 1 ? '' : 's'}${list}`
    noteStatus(runtime, 'conflict', words)
    const error = `${words}. The merge is waiting: \`quarn resolve <project> mine|theirs|file\` finishes it (file means you fixed the marked lines by hand), \`quarn resolve <project> abort\` undoes it.`
    return { ok: false, target, code: 'merge_conflict', conflictFiles, error }
  })
  return merged ?? { ok: false, target, error: STILL_WORKING }
}

function superposedWords(paths: string[]): { superposed?: string[]; detail: string } {
  // The clash may have been one of the record of clashes alone.
  if (paths.length === 0) return { detail: 'merged' }
  const what = paths.length === 1 ? `${paths[0]} is` : `${paths.length} files are`
  return { superposed: paths, detail: `merged; ${what} in superposition (both versions kept)` }
}

/** The last two lines that say something to a person. */
function lastLines(out: string): string {
  return outputLines(out)
    .map(line => scrubKelm(line))
    .filter(line => line !== '')
    .slice(-2)
    .join(' | ')
    .slice(0, 200)
}
