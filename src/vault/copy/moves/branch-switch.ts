import { resolve } from 'node:path'
import { asFields, asList, fieldsOf, textOf } from '../../../base/json-of.ts'
import { type Note, noteInHand } from '../../../base/process-notes.ts'
import { VAULT_BUSY_PULL } from '../../cloud/no-cloud-words.ts'
import { vaultGet } from '../../cloud/vault-requests.ts'
import { type DownloadRefused, downloadRefusal } from '../../downloads/download-limit.ts'
import { switchSize } from '../../downloads/download-weight.ts'
import { announceMoved, branchMemo, currentMemo } from '../../engine/copy-memos.ts'
import { kelmStream } from '../../engine/kelm.ts'
import { type SwitchRun, switchedSoFar, switchRun } from '../../engine/output/switch-output.ts'
import { hasDot, NO_REPOSITORY } from '../../engine/vault-paths.ts'
import { currentBranchOf } from '../../history/branches.ts'
import { refreshVersionCount } from '../../history/position.ts'
import { noteUnsentHere } from '../../history/unsent-branches.ts'
import { movingCopy } from '../../never-share/moving-copy.ts'
import { changeProject, isPublished, projectOf, projectsNow } from '../../projects/projects-file.ts'
import { publishedId } from '../../projects/repo-id.ts'
import { briefly, unreachedRefusal } from '../../projects/wait-for-cloud.ts'
import { branchNameRefusal } from '../../rules/branch-name.ts'
import { IN_HAND } from '../../rules/own-folders.ts'
import { holdingCopy, STILL_WORKING } from '../../turns/holding-copy.ts'
import { notesLeft, tellNext } from '../../turns/left-behind.ts'
import { type SwitchProgress, tellSwitchProgress } from '../../turns/progress.ts'
import { type ProjectRuntime, runtimeOf } from '../../turns/runtime.ts'
import { unsettledWords } from '../standing/settled.ts'
import { awaitOurPush } from '../transfer/await-our-push.ts'
import { saveFirstWords } from '../transfer/files-in-the-way.ts'
import { pastObstacles } from '../transfer/past-obstacles.ts'

const TELL_EVERY_MS = 80

type SwitchAnswer =
  | { ok: true; branch: string; aside?: string; keptNeverShare?: string[] }
  | (DownloadRefused & { keptNeverShare?: string[] })

/** Moves a copy's working files to another branch, or to the newest save of its own. `yes` passes the download limit. */
export function switchBranch(
  folder: string,
  name: string,
  onProgress?: (progress: SwitchProgress) => void,
  options: { yes?: boolean } = {},
): Promise<SwitchAnswer> {
  const root = resolve(folder)
  return movingCopy(root, () => switchBranchRun(root, name, onProgress, options.yes === true))
}

const WAY_BACK = 'way-back'

/** Notes the branch that a copy returns to which goes to another one for a moment only. */
export function noteWayBack(root: string, branch: string): Note {
  return noteInHand(root, IN_HAND, WAY_BACK, branch)
}

/** Takes a copy back to its branch that was there when its process was killed: its next saves would be on the other one. */
export async function takeWayBack(root: string): Promise<void> {
  for (const { what, end } of notesLeft(root, WAY_BACK)) {
    const branch = textOf(what)
    if (!branchNameRefusal(branch) && !(await isOn(root, branch))) {
      const back = await movingCopy(root, () => switchHere(root, branch, runtimeOf(root), undefined))
      if (!back.ok) tellNext(root, `this copy was on ${branch} before a merge that was cut short: ${back.error}`)
    }
    end()
  }
}

async function switchBranchRun(
  root: string,
  given: string,
  onProgress: ((progress: SwitchProgress) => void) | undefined,
  yes: boolean,
): Promise<SwitchAnswer> {
  await awaitOurPush(root)
  const branch = String(given ?? '').trim()
  if (branch === '') return { ok: false, error: 'which version?' }
  if (!hasDot(root)) return { ok: false, error: NO_REPOSITORY }
  const refusal = branchNameRefusal(branch)
  if (refusal) return { ok: false, error: refusal }
  const tooMuch = await weighed(root, branch, yes)
  if (tooMuch) return tooMuch

  const switched = await holdingCopy(root, project => switchHere(root, branch, project, onProgress))
  return switched ?? { ok: false, error: STILL_WORKING }
}

async function switchHere(
  root: string,
  branch: string,
  project: ProjectRuntime,
  onProgress: ((progress: SwitchProgress) => void) | undefined,
): Promise<SwitchAnswer> {
  const progress = progressTeller(root, branch, onProgress)
  const current = await currentBranchOf(root)
  await noteUnsentHere(root)
  const run = await pastObstacles(root, () => runSwitch(root, branch, progress))
  // A copy that was on the branch already tells nothing by being on it still.
  const wasThere = current.ok && current.branch === branch
  if (!run.switched && (wasThere || !(await isOn(root, branch)))) {
    // The engine names the address that does not answer.
    const unreached = run.vaultBusy ? await unreachedRefusal(root) : undefined
    const refusal = unreached ?? { ok: false, error: await failureWords(root, branch, run) }
    progress.end({ phase: 'failed', error: refusal.error })
    return refusal
  }
  if (!run.ok) await announceMoved(root, ['branch', 'switch', branch])
  project.lastVersionAt = Date.now()
  noteCurrent(root, branch)
  await refreshVersionCount(root)
  progress.end({ phase: 'done' })
  return { ok: true, branch, ...(run.aside && { aside: run.aside }) }
}

/** The refusal of a switch that would bring too much down. One that can't be measured is let through. */
async function weighed(root: string, branch: string, yes: boolean): Promise<SwitchAnswer | undefined> {
  const repository = publishedId(root)
  if (!repository) return undefined
  const latest = await briefly(
    root,
    newestOnVault(repository, branch).catch(() => null),
  )
  const size = latest ? await switchSize(root, latest).catch(() => null) : null
  return size?.ok ? downloadRefusal(size.bytes, size.free, yes) : undefined
}

async function newestOnVault(repository: string, branch: string): Promise<string | null> {
  const { branches } = fieldsOf((await vaultGet(repository, 'branches')).text)
  const named = asList(branches)
    .map(asFields)
    .find(({ name }) => name === branch)
  const latest = String(named?.latest).toLowerCase()
  return /^(?!0+$)[0-9a-f]{64}$/.test(latest) ? latest : null
}

async function runSwitch(root: string, branch: string, progress: ProgressTeller): Promise<SwitchRun> {
  const run = async (offline: boolean) => {
    const args = [...(offline ? [] : ['--cache']), '--json', 'branch', 'switch', branch]
    const options = { offline, viaResident: true, onLine: progress.hear }
    return switchRun(await kelmStream(root, args, options), branch)
  }
  if (!isPublished(root)) return run(true)
  const here = isKnownHere(root, branch) ? await run(true) : undefined
  return here && (here.ok || here.switched || !here.needsVault) ? here : run(false)
}

function isKnownHere(root: string, branch: string): boolean {
  const listed = branchMemo.get(root)?.answer.branches
  if (listed) return listed.some(({ name, remote }) => name === branch && !remote)
  const known = projectOf(projectsNow(), root)?.branchList
  return known?.names.includes(branch) === true && !known.remote?.includes(branch)
}

async function isOn(root: string, branch: string): Promise<boolean> {
  currentMemo.delete(root)
  const current = await currentBranchOf(root)
  return current.ok && current.branch === branch
}

async function failureWords(root: string, branch: string, run: SwitchRun): Promise<string> {
  if (run.unknownBranch) return `no version called ${branch}`
  const error =
    run.heldOpen ??
    (await saveFirstWords(root, run.edits)) ??
    (run.vaultBusy ? VAULT_BUSY_PULL : undefined) ??
    (run.mayHaveClashed ? await unsettledWords(root, { mayBeOlder: true }) : undefined) ??
    run.refusal ??
    `could not switch to ${branch}`
  return error.replace(/^\[Error\] /, '').slice(0, 200)
}

/** Keeps what is remembered of the copy's branches in step with the switch. */
function noteCurrent(root: string, branch: string): void {
  const at = Date.now()
  const answer = branchMemo.get(root)?.answer
  if (answer?.ok && answer.branches.some(({ name }) => name === branch)) {
    const branches = answer.branches.map(({ remote, ...entry }) => {
      const current = entry.name === branch
      return { ...entry, current, ...(remote && !current ? { remote } : {}) }
    })
    branchMemo.set(root, { at, answer: { ok: true, branches } })
  } else branchMemo.delete(root)
  currentMemo.set(root, { at, branch })
  try {
    changeProject(root, ({ branchList }) => {
      if (!branchList) return
      if (!branchList.names.includes(branch)) branchList.names.push(branch)
      branchList.current = branch
      branchList.at = at
      const remote = branchList.remote?.filter(name => name !== branch) ?? []
      if (remote.length > 0) branchList.remote = remote
      else delete branchList.remote
    })
  } catch {
    // Without the record whoever asks next only waits longer.
  }
}

type ProgressTeller = {
  /** Takes one line of the engine's output. */
  hear(line: string): void
  end(last: Pick<SwitchProgress, 'phase' | 'error'>): void
}

function progressTeller(
  path: string,
  branch: string,
  onProgress: ((progress: SwitchProgress) => void) | undefined,
): ProgressTeller {
  const progress: SwitchProgress = { path, branch, phase: 'moving', files: 0, total: 0, bytesDone: 0, bytesTotal: 0 }
  let toldAt = 0
  const tell = () => {
    toldAt = Date.now()
    tellSwitchProgress({ ...progress })
    try {
      onProgress?.({ ...progress })
    } catch {}
  }
  return {
    hear(line) {
      const soFar = switchedSoFar(line)
      if (!soFar) return
      Object.assign(progress, soFar)
      if (Date.now() - toldAt >= TELL_EVERY_MS) tell()
    },
    end(last) {
      Object.assign(progress, last)
      tell()
    },
  }
}
