import { resolve } from 'node:path'
import { asFields, asList, fieldsOf, textOf, words } from '../../base/json-of.ts'
import { isRecent } from '../../base/times.ts'
import { pathKey } from '../../install/path-key.ts'
import { answeredWords } from '../cloud/ask-cloud.ts'
import type { VaultAnswer } from '../cloud/vault-requests.ts'
import { SIGN_IN_FIRST, vaultGet } from '../cloud/vault-requests.ts'
import { graphMemo, memoFresh, positionEpoch } from '../engine/copy-memos.ts'
import type { BranchEntry, BranchGraph, BranchNode } from '../engine/history-records.ts'
import { kelm } from '../engine/kelm.ts'
import { kelmRows } from '../engine/output/output-lines.ts'
import { repoIdAt } from '../engine/vault-paths.ts'
import { briefly } from '../projects/wait-for-cloud.ts'
import { readPosition } from './position.ts'
import { ZERO_HASH } from './save-row.ts'

export type { BranchAnswer, BranchEntry, BranchGraph, BranchNode } from '../engine/history-records.ts'

export type BranchList = {
  out: BranchEntry[]
  /** What the copy's own branches hang on, with the vault's newest save of each where that told its branches. */
  graph: BranchGraph
  raw: string
  /** That of the copy's history when the read began: a list that a change overtook is not to be kept. */
  epoch: number
  /** The vault told its branches too. */
  fromVault?: boolean
}

type ListRecord = {
  name?: unknown
  id?: unknown
  archived?: unknown
  isCurrent?: unknown
  location?: unknown
  latest?: unknown
  stack?: unknown
}

/** The branches as the engine lists them. */
export async function readBranchList(root: string, offline: boolean, repoId?: string): Promise<BranchList> {
  const epoch = positionEpoch(root)
  const run = await kelm(root, ['--json', 'branch', 'list'], {
    offline,
    timeoutMs: offline ? 30_000 : 8000,
    repoHint: repoId,
  })
  const records = kelmRows<ListRecord>(run.out, 'branchListEntry').filter(record => nameOf(record) && !record.archived)
  const list = new Map<string, BranchEntry>()
  const graph: BranchGraph = new Map()
  const parents = new Map<string, string>()
  const vaultNewest = new Map<string, string>()
  for (const record of records) {
    const name = nameOf(record)
    const parent = startOf(record).branch
    if (parent && !parents.has(name)) parents.set(name, parent)
    if (record.location === 'remote') {
      const latest = saveId(record.latest)
      if (latest) vaultNewest.set(name, latest)
      if (!list.has(name)) list.set(name, { name, current: false, remote: true })
    } else {
      list.set(name, { name, current: record.isCurrent === true })
      graph.set(name, nodeOf(record))
    }
  }
  for (const [name, latest] of vaultNewest) noteVaultNewest(list.get(name), graph.get(name), latest)
  const names = namesById(records)
  for (const entry of list.values()) nameParent(entry, names.get(parents.get(entry.name) ?? ''))
  if (list.size > 0 && positionEpoch(root) === epoch) graphMemo.set(resolve(root), { at: Date.now(), graph })
  return { out: [...list.values()], graph, raw: run.out, epoch, fromVault: run.ok && !offline }
}

/** The engine's branches with the vault's merged in. A copy cloned a moment ago is known to hold only its own branch. */
export async function readBranchListVault(root: string, repoId?: string, justCloned = false): Promise<BranchList> {
  const repository = repoId ?? repoIdAt(root)
  const asked = repository ? vaultBranches(root, repository) : undefined
  const local = (justCloned ? await clonedBranch(root) : undefined) ?? (await readBranchList(root, true))
  const answer = asked && local.out.length > 0 ? await briefly(root, asked) : null
  if (answer === undefined) return local
  if (answer?.status !== 200) return readBranchList(root, false, repoId)
  const all = branchesIn(answer.text).filter(nameOf)
  const onVault = all.filter(branch => !branch.deleted)
  const { graph } = local
  const deleted = new Set(all.filter(branch => branch.deleted).map(branch => textOf(branch.id)))
  for (const node of graph.values()) if (node.id && deleted.has(node.id)) node.deletedOnVault = true
  const names = namesById(onVault)
  for (const [name, node] of graph) if (node.id) names.set(node.id, name)
  const list = new Map(local.out.map(entry => [entry.name, entry]))
  for (const branch of onVault) {
    const name = nameOf(branch)
    const known = list.get(name)
    const latest = saveId(branch.latest)
    if (latest) noteVaultNewest(known, graph.get(name), latest)
    if (known) continue
    const entry: BranchEntry = { name, current: false, remote: true }
    nameParent(entry, names.get(startOf(branch).branch ?? ''))
    list.set(name, entry)
  }
  return { ...local, out: [...list.values()], fromVault: true }
}

/** What the copy's own branches hang on; empty when the engine lists none. */
export async function branchGraph(folder: string): Promise<BranchGraph> {
  const root = resolve(folder)
  const kept = graphMemo.get(root)
  if (kept && memoFresh(root, kept.at)) return kept.graph
  await readBranchList(root, true)
  return graphMemo.get(root)?.graph ?? new Map()
}

async function clonedBranch(root: string): Promise<BranchList | undefined> {
  const epoch = positionEpoch(root)
  const name = (await readPosition(root))?.branchName
  return name ? { out: [{ name, current: true }], graph: new Map(), raw: '', epoch } : undefined
}

function branchesIn(text: string): (ListRecord & { deleted?: unknown })[] {
  const { branches } = fieldsOf(text)
  return asList(branches).map(asFields)
}

function noteVaultNewest(entry: BranchEntry | undefined, node: BranchNode | undefined, latest: string): void {
  if (node) node.remoteLatest = latest
  if (!entry || entry.remote || !node?.latest) return
  if (node.latest === latest) delete entry.moved
  else entry.moved = true
}

function nameParent(entry: BranchEntry, parent: string | undefined): void {
  if (parent && parent !== entry.name) entry.from = parent
}

function nodeOf(record: ListRecord): BranchNode {
  const node: BranchNode = {}
  const id = textOf(record.id)
  const latest = saveId(record.latest)
  const start = startOf(record)
  if (id) node.id = id
  if (latest) node.latest = latest
  if (start.revision) node.parentSig = start.revision
  if (start.branch) node.parentId = start.branch
  return node
}

/** Where a branch started: the branch's id and the save. */
function startOf(record: ListRecord): { branch?: string; revision?: string } {
  const first = Array.isArray(record.stack) ? (record.stack[0] as { branch?: unknown; revision?: unknown }) : undefined
  const branch = textOf(first?.branch)
  const revision = saveId(first?.revision)
  return { branch, revision }
}

function namesById(records: ListRecord[]): Map<string, string> {
  return new Map(records.filter(record => textOf(record.id)).map(record => [textOf(record.id), nameOf(record)]))
}

function nameOf(record: ListRecord): string {
  return textOf(record.name)
}

function saveId(value: unknown): string | undefined {
  const id = textOf(value)
  return id !== '' && !ZERO_HASH.test(id) ? id : undefined
}

const EARLY_MS = 30_000

/** Reads of the vault's branch list that a clone started before its copy was ready, by the copy's path key. */
export const branchesAsked = new Map<string, { at: number; got: Promise<VaultAnswer> }>()

/** Asks for the vault's branches now, for the first branch list of a copy that is still arriving. */
export function askBranchesEarly(root: string, repoId: string): void {
  const key = pathKey(root)
  const asked = { at: Date.now(), got: vaultGet(repoId, 'branches') as Promise<VaultAnswer> }
  branchesAsked.set(key, asked)
  asked.got.catch(() => {
    if (branchesAsked.get(key) === asked) branchesAsked.delete(key)
  })
}

/** The vault's branch list, from the early read when there is a young one. Status 0 when it cannot be asked. */
async function vaultBranches(root: string, repoId: string): Promise<VaultAnswer> {
  const key = pathKey(root)
  const early = branchesAsked.get(key)
  branchesAsked.delete(key)
  try {
    return await (early && isRecent(early.at, EARLY_MS) ? early.got : vaultGet(repoId, 'branches'))
  } catch {
    return { status: 0, text: '' }
  }
}

/** A branch as the vault answers it: its newest save in lower case and that save's number, when it holds one. */
export type VaultBranch = { status: number; latest?: string; number?: number }

/** Asks the vault for one branch by its id. Throws what the request throws. */
export async function vaultBranch(repository: string, branchId: string): Promise<VaultBranch> {
  const { status, text } = await vaultGet(repository, `branches/${branchId.toLowerCase()}`)
  const { latest, number } = asFields(fieldsOf(text).branch)
  const id = status === 200 && typeof latest === 'string' ? latest.toLowerCase() : ''
  if (id === '' || ZERO_HASH.test(id)) return { status }
  return { status, latest: id, ...(typeof number === 'number' ? { number } : {}) }
}

/** Asks the vault for a branch by its name; no `id` when it has none. Throws "sign in first". */
export async function branchNamed(
  repository: string,
  name: string,
): Promise<{ ok: true; id: string | undefined } | { ok: false; error: string }> {
  try {
    const { status, text } = await vaultGet(repository, `branches?name=${encodeURIComponent(name)}`)
    if (status !== 200 && status !== 404) return { ok: false, error: answeredWords({ status, text }) }
    return { ok: true, id: status === 200 ? words(asFields(fieldsOf(text).branch).id) : undefined }
  } catch (error) {
    const { message } = error as Error
    if (message === SIGN_IN_FIRST) throw error
    return { ok: false, error: message }
  }
}
