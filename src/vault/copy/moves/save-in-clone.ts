import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { dropEmptyFolders, isFolder, lstatAt } from '../../../base/files-and-folders.ts'
import { type Refused, refused } from '../../../base/refused.ts'
import { savedPlace } from '../../../base/stored-path.ts'
import { vaultHost } from '../../../install/vault-host.ts'
import { keptOrigins } from '../../cloud/origins.ts'
import { kelm } from '../../engine/kelm.ts'
import { hasFailed, type KelmResult } from '../../engine/kelm-result.ts'
import { scrubKelm } from '../../engine/output/error-words.ts'
import { withPathList } from '../../engine/path-args.ts'
import type { Position } from '../../history/position.ts'
import { DOT_IGNORE } from '../../never-share/never-share-list.ts'
import { viewRulesFor } from '../../rules/view-lines.ts'
import { commitVersion, stageTargets } from '../saves/commit/commit.ts'
import { heldBackOf } from '../saves/commit/held-back.ts'
import { refusedSecrets } from './files-to-push.ts'

/** Makes the save in a copy of its own that holds these files alone, and sends it. Answers what went wrong. */
export async function saveInClone(job: Job): Promise<Refused | undefined> {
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
  if (saved.noSave === 'nothing new')
    return refused(`${job.branch} already holds those files as this copy has them: nothing to save`, 'nothing')
  if (!saved.ok) return refused(`the save was not made: ${said(saved)}`)
  const pushed = await kelm(clone, ['push'], { repoHint: job.repository })
  return hasFailed(pushed)
    ? refused(`the save was made but not pushed: ${scrubKelm(pushed.out).slice(0, 300)}`)
    : undefined
}

export type Job = {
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

export function cloneOf({ folder }: Job): string {
  return join(folder, 'copy')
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

/** A folder of the run's own. What a killed run left behind goes after a day. */
export function workingFolder(repository: string): string {
  const runs = join(vaultHost().userDataDir(), 'push-to')
  mkdirSync(runs, { recursive: true, mode: 0o700 })
  for (const name of readdirSync(runs)) {
    const run = join(runs, name)
    const madeAt = statSync(run, { throwIfNoEntry: false })?.mtimeMs ?? Date.now()
    if (Date.now() - madeAt > LEFT_BEHIND_MS) rmSync(run, { recursive: true, force: true })
  }
  return mkdtempSync(join(runs, `${repository.slice(0, 12)}-${Date.now().toString(36)}-`))
}

const LEFT_BEHIND_MS = 24 * 60 * 60_000
