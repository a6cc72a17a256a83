import { randomBytes } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { isHash, isId } from '../../base/ids.ts'
import { readableText } from '../../base/readable-text.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { statusIn } from '../engine/copy-status.ts'
import { lastOutputLine } from '../engine/output/output-lines.ts'
import { hasDot } from '../engine/vault-paths.ts'
import { type RunView, runView } from '../rules/action-paths.ts'
import { isActionId } from '../rules/action-types.ts'
import type { RunClaim } from './run-claim.ts'
import type { RunnerHost } from './runner-host.ts'

const HOUR_MS = 60 * 60_000

/** The folder in which an action's runs work; nothing for names that must not form a folder, as they come from the cloud. */
export function runFolderOf(host: RunnerHost, repository: string, { ask }: RunClaim): string | null {
  const named = isId(repository) && isActionId(ask.action) && isHash(ask.save)
  return named ? join(host.dataDir(), 'runner', 'work', repository, ask.action) : null
}

/** A file beside an action's folder, under a name that no action has. */
export function besideRunFolder(folder: string, what: string): string {
  return join(dirname(folder), `.${basename(folder)}.${what}`)
}

/** Brings an action's folder to the save of its run, on the branch of its run. */
export async function prepareRunFolder(
  host: RunnerHost,
  repository: string,
  claim: RunClaim,
  folder: string,
): Promise<{ ok: true; view: RunView } | Refused> {
  const view = runView(claim.ask.def)
  const rules = view.whole ? '' : host.viewRules(view.keep)
  if (await isUsableAgain(host, repository, claim, folder, rules)) return { ok: true, view }
  const cloned = await cloneAfresh(host, repository, claim, folder, rules)
  return cloned.ok ? { ok: true, view } : cloned
}

/** The folder was left by an earlier run, perhaps on another branch or with other folders of the project. */
async function isUsableAgain(
  host: RunnerHost,
  repository: string,
  { ask }: RunClaim,
  folder: string,
  rules: string,
): Promise<boolean> {
  if (!hasDot(folder) || readableText(besideRunFolder(folder, 'view')) !== rules) return false
  const synced = await host.kelm(folder, ['sync', '--reset'], { timeoutMs: HOUR_MS, repoHint: repository })
  if (!synced.ok) return false
  const place = await placeOf(host, folder)
  return place?.save === ask.save && (ask.branch_name === undefined || place.branch === ask.branch_name)
}

async function cloneAfresh(
  host: RunnerHost,
  repository: string,
  { ask }: RunClaim,
  folder: string,
  rules: string,
): Promise<{ ok: true } | Refused> {
  const parent = dirname(folder)
  const viewMark = besideRunFolder(folder, 'view')
  rmSync(folder, { recursive: true, force: true })
  rmSync(viewMark, { force: true })
  mkdirSync(parent, { recursive: true })
  const viewFile = join(tmpdir(), `vello-run-view-${randomBytes(6).toString('hex')}.txt`)
  const args = ['clone', host.cloneUrl(repository), folder, '--revision', ask.save]
  try {
    if (rules !== '') writeFileSync(viewFile, rules, { flag: 'wx', mode: 0o600 })
    const cloned = await host.kelm(parent, rules === '' ? args : [...args, '--view', viewFile], {
      timeoutMs: HOUR_MS,
      repoHint: repository,
    })
    if (!cloned.ok || !hasDot(folder)) return notMade(cloned.out)
  } finally {
    rmSync(viewFile, { force: true })
  }
  const place = await placeOf(host, folder)
  if (ask.branch_name !== undefined && place?.branch !== ask.branch_name && ask.def.needs.write.length > 0) {
    // Two branches can stand on one save, and the run's own save goes to the branch that the folder is on.
    const args = ['branch', 'switch', ask.branch_name]
    const switched = await host.kelm(folder, args, { timeoutMs: HOUR_MS, repoHint: repository })
    if (!switched.ok) return notMade(switched.out)
    if ((await tipOf(host, folder)) !== ask.save) return notMade(`${ask.branch_name} is at another save by now`)
  }
  writeFileSync(viewMark, rules)
  return { ok: true }
}

function notMade(out: string): Refused {
  return refused(`the run's working folder could not be made: ${lastOutputLine(out, 400) ?? ''}`.slice(0, 400))
}

/** The save that a folder stands on. */
export async function tipOf(host: RunnerHost, folder: string): Promise<string | null> {
  return (await placeOf(host, folder))?.save ?? null
}

async function placeOf(host: RunnerHost, folder: string): Promise<{ branch: string; save: string } | null> {
  const { branch, here } = statusIn(await host.kelm(folder, ['status'], { offline: true, timeoutMs: 60_000 }))
  return branch && here ? { branch, save: here } : null
}
