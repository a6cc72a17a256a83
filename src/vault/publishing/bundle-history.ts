import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { makeFolders } from '../../base/files-and-folders.ts'
import { isHash } from '../../base/ids.ts'
import { asList, jsonOf } from '../../base/json-of.ts'
import type { Refused } from '../../base/refused.ts'
import { removeWhole } from '../../base/remove-whole.ts'
import { replaceFile } from '../../base/replace-file.ts'
import { childRun } from '../engine/child-run.ts'
import { runOutside, type Way } from '../engine/engine-run.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { cutKelm } from '../engine/output/error-words.ts'
import { jsonLine, kelmRows } from '../engine/output/output-lines.ts'
import { DOT, hasDot, repoIdAt } from '../engine/vault-paths.ts'
import { deleteFolder } from '../folders/whole-folders.ts'
import { parentsOf } from '../history/save-row.ts'
import { branchNameRefusal } from '../rules/branch-name.ts'
import type { BundleBranch } from '../rules/bundle-file.ts'

const LONG_MS = 1_800_000
const LIST_MS = 300_000
const SWITCH_MS = 600_000
const PAGE = 500
const SHOWN = 240

/** What a bundle being made leaves in its work folder, which is deleted in the end. */
const MADE_HERE = /^(?:copy|(?:done|memory)\.json(?:\.\d+\.tmp)?|bundle(?:\.\d+)?)$/

type CopyWish = {
  /** The folder in which the bundle is made; what an earlier try fetched waits there. */
  work: string
  repository: string
  /** The repository's address on the vault. */
  address: string
  branches?: string[] | undefined
  since?: number | undefined
  onLine: (line: string) => void
}

export type CopyMade = { ok: true; copy: string; branches: BundleBranch[]; saves: number }

/** Brings the store of a project down from the vault, with every save of the branches asked for. */
export async function copyForBundle(wish: CopyWish): Promise<CopyMade | Refused> {
  const { work, repository } = wish
  const copy = join(work, 'copy')
  if (existsSync(work) && readdirSync(work).some(name => !MADE_HERE.test(name))) {
    return { ok: false, error: `${work} is needed for the work and holds other files: give the bundle another name` }
  }
  const done = join(work, 'done.json')
  // What lies here of another project, or of a clone that did not get to its end, is none of this bundle's.
  if (repoIdAt(copy) !== repository || !existsSync(done)) await deleteFolder(work)
  makeFolders(work)
  if (!hasDot(copy)) {
    wish.onLine("copying the project's records from the vault")
    const cloned = await copyKelm(work, ['clone', '--bare', wish.address, copy], { timeoutMs: LONG_MS, repository })
    if (!cloned.ok || !hasDot(copy)) return refused('the vault could not be copied from', cloned.out)
    writeFileSync(done, '[]')
  }
  const listed = await branchesOnVault(copy, wish)
  if (!listed.ok) return listed
  const fetched = fetchedSaves(done)
  const branches: BundleBranch[] = []
  const saves = new Set<string>()
  for (const branch of listed.branches) {
    const made = await fetchBranch(copy, branch, wish, fetched, saves)
    if (!made.ok) return made
    branches.push(made.branch)
  }
  return { ok: true, copy, branches, saves: saves.size }
}

type Branch = { name: string; id: string }

async function branchesOnVault(
  root: string,
  { repository, branches: asked }: CopyWish,
): Promise<{ ok: true; branches: Branch[] } | Refused> {
  const run = { timeoutMs: LIST_MS, repository }
  const { out } = await copyKelm(root, ['--json', 'branch', 'list', '--remote'], run)
  const all = kelmRows<Branch & { archived?: boolean }>(out, 'branchListEntry')
    .filter(({ name, id, archived }) => name && id && !archived)
    .map(({ name, id }) => ({ name, id }))
  if (all.length === 0) return refused("the project's branches could not be read", out)
  if (!asked?.length) return { ok: true, branches: all }
  const names = all.map(({ name }) => name)
  const unknown = asked.filter(name => !names.includes(name))
  if (unknown.length > 0) {
    return { ok: false, error: `no branch named ${unknown.join(', ')} (it has ${names.join(', ')})` }
  }
  return { ok: true, branches: all.filter(({ name }) => asked.includes(name)) }
}

/** Fetches every save of a branch that is not in the store yet, one after the other. */
async function fetchBranch(
  root: string,
  { name, id }: Branch,
  { repository, since, onLine }: CopyWish,
  fetched: FetchedSaves,
  saves: Set<string>,
): Promise<{ ok: true; branch: BundleBranch } | Refused> {
  const misnamed = branchNameRefusal(name)
  const switched = misnamed
    ? { ok: false, out: misnamed }
    : await copyKelm(root, ['branch', 'switch', name, '--bare'], { timeoutMs: SWITCH_MS, repository })
  if (!switched.ok) return refused(`the branch ${name} could not be read from the vault`, switched.out)
  const readPage = (from?: string) => {
    const start = from === undefined ? [] : ['--revision', from]
    return copyHistoryRows(root, ['--json', 'history', String(PAGE), ...start, '--remote'], repository)
  }
  const walked = await bundleWalk(readPage, PAGE, since)
  if (walked.error !== undefined) {
    return refused(`${walked.side ? 'a save behind' : 'the saves of'} ${name} could not be read`, walked.error)
  }
  const { head, seen } = walked
  for (const { revision, number } of seen.values()) {
    saves.add(revision)
    if (fetched.has(revision)) continue
    onLine(`fetching ${name}, save ${number} of ${head.number}`)
    const got = await fetchSave(root, revision, repository)
    if (!got.ok) {
      return refused(`save ${number} of ${name} could not be fetched (run it again to pick up here)`, got.out)
    }
    fetched.add(revision)
  }
  return { ok: true, branch: { name, id, head: head.number, revision: head.revision, saves: seen.size } }
}

/** Brings a save's pieces into the store. The files that come along make room for those of the next. */
async function fetchSave(root: string, revision: string, repository: string): Promise<KelmResult> {
  for (const name of await readdir(root)) {
    if (name !== DOT) await removeWhole(join(root, name))
  }
  return copyKelm(root, ['--cache', 'sync', revision, '--reset'], { timeoutMs: LONG_MS, repository })
}

type FetchedSaves = { has(revision: string): boolean; add(revision: string): void }

/** The saves that are in the store already, remembered from one try to the next. */
function fetchedSaves(file: string): FetchedSaves {
  const kept = jsonOf(readFileSync(file, 'utf8'))
  const ids = new Set<unknown>(asList(kept))
  return {
    has: revision => ids.has(revision),
    add(revision) {
      ids.add(revision)
      replaceFile(file, JSON.stringify([...ids]))
    },
  }
}

function refused(what: string, out: string): Refused {
  return { ok: false, error: `${what}: ${cutKelm(out, 0, SHOWN)}` }
}

const MOST_PAGES = 1_000_000

/** Reads saves newest first along their first parents, from one of them or from a branch's newest. */
export type PageReader = (from?: string) => Promise<{ ok: boolean; out: string; rows: CopyRow[] }>

type Walked = {
  /** The newest save. */
  head: CopyRow
  /** Every save found, by its id. */
  seen: Map<string, CopyRow>
  pages: number
  error?: undefined
}

/** `side` tells that it was a save behind a merge that could not be read. */
type WalkFailed = { error: string; side: boolean }

/** Finds every save of a branch, those behind its merges too, down to the number `since`. */
export async function bundleWalk(readPage: PageReader, pageSize: number, since?: number): Promise<Walked | WalkFailed> {
  const seen = new Map<string, CopyRow>()
  const behindMerges: string[] = []
  let pages = 0

  /** Follows one line of saves until it meets those found before; answers why it could not be read. */
  const follow = async (start?: string): Promise<string | undefined> => {
    for (let from = start; pages < MOST_PAGES; ) {
      const page = await readPage(from)
      pages++
      // A page that broke off is no end of the history: a bundle without the rest would pass for whole.
      if (!page.ok || (from === start && page.rows.length === 0)) return page.out || 'no saves'
      const before = seen.size
      for (const row of page.rows) {
        if (row.revision === from && seen.has(from)) continue
        if (seen.has(row.revision) || (since !== undefined && row.number < since)) return undefined
        seen.set(row.revision, row)
        behindMerges.push(...row.parents.slice(1))
      }
      if (page.rows.length < pageSize || seen.size === before) return undefined
      from = page.rows.at(-1)?.revision
    }
    return undefined
  }

  const failed = await follow()
  if (failed !== undefined) return { error: failed, side: false }
  const [first, ...others] = seen.values()
  if (!first) return { error: 'no saves', side: false }
  const head = others.reduce((newest, row) => (row.number > newest.number ? row : newest), first)
  for (let start = behindMerges.pop(); start !== undefined; start = behindMerges.pop()) {
    if (seen.has(start)) continue
    const lost = await follow(start)
    if (lost !== undefined) return { error: lost, side: true }
  }
  return { head, seen, pages }
}

type CopyRun = {
  timeoutMs: number
  offline?: boolean
  /** The repository that the vault token is for. */
  repository?: string
}

/**
 * Runs the engine in a folder that is no project here: always as a process of its own, without the steps around the
 * runs of projects, and without its collecting what no save needs.
 */
function copyKelm(folder: string, args: readonly string[], run: CopyRun): Promise<KelmResult> {
  return outsideProjects(folder, args, run, invocation =>
    childRun(folder, invocation, { ceilingMs: run.timeoutMs, whole: true }),
  )
}

/** The same, handing over each line as it comes; the answer keeps the last ones. */
function copyKelmLines(
  folder: string,
  args: readonly string[],
  run: CopyRun & { onLine: (line: string) => void },
): Promise<KelmResult> {
  const { timeoutMs: ceilingMs, onLine } = run
  return outsideProjects(folder, args, run, invocation => childRun(folder, invocation, { ceilingMs, onLine }))
}

/** A save as a bundle needs to know it. */
export type CopyRow = { revision: string; number: number; parents: string[] }

/** The saves that a `history` run lists, read from the vault. */
async function copyHistoryRows(
  folder: string,
  args: readonly string[],
  repository: string,
): Promise<KelmResult & { rows: CopyRow[] }> {
  const rows: CopyRow[] = []
  const onLine = (text: string) => {
    const row = text.startsWith('{') ? rowOf(text) : undefined
    if (row) rows.push(row)
  }
  const result = await copyKelmLines(folder, args, { timeoutMs: LONG_MS, repository, onLine })
  return { ...result, rows }
}

function rowOf(text: string): CopyRow | undefined {
  const line = jsonLine(text)
  if (line?.tagName !== 'revisionHistoryEntry') return undefined
  const { revision, revisionNumber, parent } = line.data as Record<string, unknown>
  const number = Number(revisionNumber)
  if (!isHash(revision) || !(number > 0)) return undefined
  return { revision, number, parents: parentsOf(parent) }
}

function outsideProjects(folder: string, args: readonly string[], run: CopyRun, way: Way): Promise<KelmResult> {
  const { offline = false, repository } = run
  return runOutside(folder, ['--no-gc', ...args], { offline, repoHint: repository }, way)
}
