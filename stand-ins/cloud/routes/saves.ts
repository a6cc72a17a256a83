import { SLASHES_AROUND } from '../../../src/base/text-ends.ts'
import {
  NO_SAVE,
  type VaultBranch,
  type VaultChange,
  type VaultRepository,
  type VaultSave,
} from '../../store/vault-side.ts'
import type { Cloud } from '../cloud-context.ts'
import { type Answer, type Ask, count, ok, refuse } from '../http/answer.ts'
import { byAccount, byRepository, type Route, savesFor } from '../http/routes.ts'
import type { Entered } from '../project-rights.ts'
import type { Account } from '../state/accounts.ts'

export const saves: Route[] = [
  byRepository('GET', '/history', readHistory),
  byRepository('GET', '/diff', readDiff),
  byRepository('GET', '/tree', readFolder),
  byAccount('api', 'GET', '/v1/projects/:id/changed', readChanged),
]

const HISTORY_MOST = 1000

function readHistory(_cloud: Cloud, ask: Ask, { saves }: Entered): Answer {
  const branch = branchNamed(saves, ask.query.get('branch'))
  const limit = count(ask.query.get('limit'), 100, 1, HISTORY_MOST)
  // An unknown branch has no saves: a refusal would read as a project that is gone.
  const rows = branch?.latest === undefined ? [] : saves.history({ branch: branch.id }, limit)
  return ok({ items: rows.map(historyItem) })
}

function historyItem(save: VaultSave): Record<string, unknown> {
  return {
    signature: save.id,
    number: save.number,
    commit_message: save.message,
    created_by: save.createdBy ?? '',
    timestamp: save.timestamp,
    parent_other: save.parents[1] ?? null,
    ...(Object.keys(save.metadata).length > 0 && { ai: save.metadata }),
  }
}

function readDiff(_cloud: Cloud, ask: Ask, { saves }: Entered): Answer {
  const from = ask.query.get('from_signature') ?? NO_SAVE
  const older = from === NO_SAVE ? undefined : saves.save(from)
  const newer = saves.save(ask.query.get('to_signature') ?? '')
  if (!newer || (!older && from !== NO_SAVE)) return noSave()
  return ok({ changes: toldChanges(saves.changes(older?.id, newer.id)) })
}

/** A move reads as the old path gone and the new one added. */
function toldChanges(changes: VaultChange[]): { path: string; action: string }[] {
  return changes.flatMap(({ path, action, from }) => {
    if (action !== 'move') return [{ path, action }]
    return [...(from === undefined ? [] : [{ path: from, action: 'delete' }]), { path, action: 'add' }]
  })
}

/** One level of a save, a page at a time. */
function readFolder(cloud: Cloud, ask: Ask, { saves }: Entered): Answer {
  const save = saves.save(ask.query.get('signature') ?? '')
  if (!save) return noSave()
  const prefix = (ask.query.get('prefix') ?? '').replace(SLASHES_AROUND, '')
  const { folders = [], files = [] } = saves.folder(save.id, prefix) ?? {}
  const nodes = [
    ...folders.map(({ path, size }) => ({ path, size, kind: 'dir' })),
    ...files.map(({ path, size }) => ({ path, size, kind: 'file' })),
  ]
  const length = cloud.switches.treePage
  const pages = Math.max(1, Math.ceil(nodes.length / length))
  const page = count(ask.query.get('page'), 0, 0, pages)
  return ok({ header: { pages, page }, nodes: nodes.slice(page * length, (page + 1) * length) })
}

/** The files that changed between two save numbers of a branch. */
function readChanged(cloud: Cloud, ask: Ask, account: Account): Answer {
  const found = savesFor(cloud, account, ask.params.id)
  if (!found.ok) return found.answer
  const { saves } = found
  const branch = branchNamed(saves, ask.query.get('branch'))
  const from = count(ask.query.get('from'), 0, 0, Number.MAX_SAFE_INTEGER)
  const to = count(ask.query.get('to'), 0, 0, Number.MAX_SAFE_INTEGER)
  const older = branch && from > 0 ? saves.saveByNumber(branch.id, from) : undefined
  const newer = branch && saves.saveByNumber(branch.id, to)
  if (!newer || (from > 0 && !older)) return noSave()
  return ok({ changes: toldChanges(saves.changes(older?.id, newer.id)) })
}

/** A branch by id or name; none named is the default branch. */
export function branchNamed(saves: VaultRepository, name: string | null): VaultBranch | undefined {
  const branch = saves.branch(name ?? 'main')
  return branch?.deleted ? undefined : branch
}

export function noSave(): Answer {
  return refuse(404, 'no_save', 'the vault does not have this save')
}
