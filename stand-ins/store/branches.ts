import { type Store, sql } from './database.ts'
import { hashOf } from './hashes.ts'

export type Branch = {
  id: string
  name: string
  /** Undefined while the branch has no save. */
  latest: string | undefined
  /** Where it began: the parent branch and its save. */
  start: { branch: string; save: string } | undefined
  /** Archived in a copy, deleted on the vault. */
  gone: boolean
  /** In a copy: the vault's newest save as last heard of; undefined while none is known. */
  remote: string | undefined
}

type BranchRow = {
  id: string
  name: string
  latest: string | null
  start_branch: string | null
  start_save: string | null
  gone: number
  remote: string | null
}

export function branches(store: Store): Branch[] {
  return sql<BranchRow>(store, `select * from branch order by name != 'main', name`).all().map(read)
}

export function branchById(store: Store, id: string): Branch | undefined {
  const row = sql<BranchRow>(store, 'select * from branch where id = ?').get(id)
  return row && read(row)
}

/** The branch of this name that people can still use. */
export function branchByName(store: Store, name: string): Branch | undefined {
  const row = sql<BranchRow>(store, 'select * from branch where name = ? and gone = 0').get(name)
  return row && read(row)
}

export function dropBranch(store: Store, id: string): void {
  sql(store, 'delete from branch where id = ?').run(id)
}

/** The branches that began on one which is known by another id from now on. */
export function followBranch(store: Store, from: string, to: string): void {
  sql(store, 'update branch set start_branch = ? where start_branch = ?').run(to, from)
}

export function keepBranch(store: Store, branch: Branch): void {
  sql(store, 'insert or replace into branch values (?, ?, ?, ?, ?, ?, ?)').run(
    branch.id,
    branch.name,
    branch.latest ?? null,
    branch.start?.branch ?? null,
    branch.start?.save ?? null,
    branch.gone ? 1 : 0,
    branch.remote ?? null,
  )
}

/** A repository's first branch. Everyone who starts from the same empty repository means the same one. */
export function newMain(repository: string): Branch {
  const id = hashOf(`${repository} main`).slice(0, 32)
  return { id, name: 'main', latest: undefined, start: undefined, gone: false, remote: undefined }
}

function read(row: BranchRow): Branch {
  return {
    id: row.id,
    name: row.name,
    latest: row.latest ?? undefined,
    start: row.start_branch && row.start_save ? { branch: row.start_branch, save: row.start_save } : undefined,
    gone: row.gone !== 0,
    remote: row.remote ?? undefined,
  }
}
