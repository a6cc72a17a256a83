/*
 * Answers questions about the saves of a project: history, differences, folders, sizes and changed
 * files. Most handlers get an entered project through byRepository, while readChanged finds its
 * saves by account with savesFor. They resolve a branch or save first and answer with noSave when
 * one that was asked for is missing, except in the history. Differences share toldChanges, which
 * reduces moves to deletes and adds, and sizes follow links into other projects as far as the
 * asker may read them.
 */
import { SLASHES_AROUND } from '../../src/base/texts.ts'
import { NO_SAVE } from '../store/saves.ts'
import type { Account } from './accounts.ts'
import { branchNamed } from './branches.ts'
import type { Cloud } from './cloud-context.ts'
import { type Answer, type Ask, count, ok, refuse } from './http/answer.ts'
import { byAccount, type Route } from './http/routes.ts'
import { accessOf, projectById, savesFor } from './projects.ts'
import { byRepository, covers, type Entered } from './scoped-tokens.ts'
import type { VaultChange, VaultLink, VaultRepository, VaultSave } from './vault-types.ts'

export const saves: Route[] = [
  byRepository('GET', '/history', readHistory),
  byRepository('GET', '/diff', readDiff),
  byRepository('GET', '/tree', readFolder),
  byRepository('GET', '/size', readSize),
  byAccount('api', 'GET', '/v1/projects/:id/changed', readChanged),
]

const HISTORY_MOST = 1000

function readHistory(_cloud: Cloud, ask: Ask, { saves }: Entered): Answer {
  const branch = branchNamed(saves, ask.query.get('branch'))
  const limit = count(ask.query.get('limit'), 100, 1, HISTORY_MOST)
  // An unknown branch has no saves: a refusal would read as a project that is gone.
  const rows = branch?.latest === undefined ? [] : saves.history({ branch: branch.id }, limit)
  return ok({ items: rows.map(save => historyItem(saves, save)) })
}

function historyItem(saves: VaultRepository, save: VaultSave): Record<string, unknown> {
  // Only message and metadata come from the save that was brought in; id, number and time stay
  // those of the listed save.
  const { message, metadata } = broughtBy(saves, save)
  return {
    signature: save.id,
    number: save.number,
    commit_message: message,
    created_by: save.createdBy ?? '',
    timestamp: save.timestamp,
    parent_other: save.parents[1] ?? null,
    ...(Object.keys(metadata).length > 0 && { ai: metadata }),
  }
}

/** What a save is about. Nobody wrote a word for the merge of a push: that is about the newest save which came with it. */
function broughtBy(saves: VaultRepository, save: VaultSave): VaultSave {
  // The second parent is the side that was merged in. For a save 7 with message "merge" and
  // parents 6 and 5, the text comes from 5, or from deeper if 5 is such a merge too. If that
  // parent is absent, 7 speaks for itself.
  const [, own] = save.message === 'merge' ? save.parents : []
  const brought = own === undefined ? undefined : saves.save(own)
  return brought ? broughtBy(saves, brought) : save
}

function readDiff(_cloud: Cloud, ask: Ask, { saves }: Entered): Answer {
  const from = ask.query.get('from_signature') ?? NO_SAVE
  // NO_SAVE, also the default, means comparing with nothing; older then stays undefined.
  const older = from === NO_SAVE ? undefined : saves.save(from)
  const newer = saves.save(ask.query.get('to_signature') ?? '')
  // A from_signature that was given but is unknown is refused, or it would pass for a comparison
  // with nothing.
  if (!newer || (!older && from !== NO_SAVE)) return noSave()
  return ok({ changes: toldChanges(saves.changes(older?.id, newer.id)) })
}

/** A move reads as the old path gone and the new one added. */
function toldChanges(changes: VaultChange[]): { path: string; action: string }[] {
  return changes.flatMap(({ path, action, from }) => {
    if (action !== 'move') return [{ path, action }]
    // Moving a.txt to b.txt gives a delete of a.txt and an add of b.txt; without a known old path
    // only the add is told.
    return [...(from === undefined ? [] : [{ path: from, action: 'delete' }]), { path, action: 'add' }]
  })
}

/** How many entries one page of a folder lists. */
const FOLDER_PAGE = 5000

/** One level of a save, a page at a time. */
function readFolder(cloud: Cloud, ask: Ask, { saves }: Entered): Answer {
  const save = saves.save(ask.query.get('signature') ?? '')
  if (!save) return noSave()
  const prefix = (ask.query.get('prefix') ?? '').replace(SLASHES_AROUND, '')
  // A folder that is not found reads as an empty one, not as a refusal.
  const { folders = [], files = [] } = saves.folder(save.id, prefix) ?? {}
  // Folders go before files across the whole listing, so the pages cut one fixed order.
  const nodes = [
    ...folders.map(({ path, size }) => ({ path, size, kind: 'dir' })),
    ...files.map(({ path, size }) => ({ path, size, kind: 'file' })),
  ]
  const length = cloud.switches.treePage ?? FOLDER_PAGE
  // 12000 entries at 5000 a page make 3 pages, and page 2, counted from 0, holds the last 2000. An
  // empty folder still has one page.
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
  // Number 0 stands for the state before the first save, so from 0 to 4 compares save 4 with
  // nothing.
  const older = branch && from > 0 ? saves.saveByNumber(branch.id, from) : undefined
  const newer = branch && saves.saveByNumber(branch.id, to)
  if (!newer || (from > 0 && !older)) return noSave()
  return ok({ changes: toldChanges(saves.changes(older?.id, newer.id)) })
}

export function noSave(): Answer {
  return refuse(404, 'no_save', 'the vault does not have this save')
}

/**
 * via names the project whose link led here and is null for a link of the weighed save itself. A
 * locked entry has a null name and 0 bytes.
 */
type Weighed = { project: string; name: string | null; bytes: number; locked: boolean; via: string | null }

/** What the newest save of a branch weighs, with every project linked into it. */
function readSize(cloud: Cloud, ask: Ask, entered: Entered): Answer {
  const branch = branchNamed(entered.saves, ask.query.get('branch'))
  // Without a branch in the query a missing one is no error: the size is then 0 and the signature
  // NO_SAVE.
  if (!branch && ask.query.has('branch')) return noSave()
  const latest = branch?.latest
  const links = latest === undefined || !ask.query.has('links') ? [] : weighLinks(cloud, entered, latest)
  return ok({
    indexed: cloud.switches.indexed,
    bytes: latest === undefined ? 0 : entered.saves.size(latest),
    signature: latest ?? NO_SAVE,
    links,
  })
}

function weighLinks(cloud: Cloud, entered: Entered, save: string): Weighed[] {
  const seen = new Set([entered.project.id])
  const found: Weighed[] = []
  const waiting = entered.saves.links(save).map(link => ({ link, via: null as string | null }))
  for (let next = waiting.shift(); next; next = waiting.shift()) {
    const { link, via } = next
    // Each project is weighed once, by the first link that reaches it, even if later links name
    // another folder, branch or pin.
    if (seen.has(link.project)) continue
    seen.add(link.project)
    const linked = openLink(cloud, entered, link)
    found.push({ project: link.project, name: linked?.name ?? null, bytes: linked?.bytes ?? 0, locked: !linked, via })
    for (const further of linked?.links ?? []) waiting.push({ link: further, via: link.project })
  }
  return found
}

/** What a link brings, when the asker's token opens the project behind it. */
function openLink(
  cloud: Cloud,
  { token, account }: Entered,
  link: VaultLink,
): { name: string; bytes: number; links: VaultLink[] } | undefined {
  const project = projectById(cloud.state, link.project)
  // Token and account are checked separately: the token must cover the project, and the account
  // must still have read access at this moment.
  if (!project || project.deletedAt !== null || project.takenDown !== null || !covers(token, project.id))
    return undefined
  if (!accessOf(cloud.state, project, account).reads) return undefined
  const saves = cloud.vault.repository(project.id)
  const save = saves && (link.pin || branchNamed(saves, link.branch || null)?.latest)
  // A readable project without a save is open but weighs nothing, unlike a locked one, which
  // returns undefined.
  if (!saves || !save) return { name: project.displayName, bytes: 0, links: [] }
  return { name: project.displayName, bytes: sizeOfFolder(saves, save, link.source), links: saves.links(save) }
}

function sizeOfFolder(saves: VaultRepository, save: string, source: string): number {
  const path = source.replace(SLASHES_AROUND, '')
  // An empty source means the whole save, whose size is asked for directly.
  if (path === '') return saves.size(save)
  const { folders = [], files = [] } = saves.folder(save, path) ?? {}
  return [...folders, ...files].reduce((sum, entry) => sum + entry.size, 0)
}

/** The bytes of the newest save of main; none of a damaged project, which must not hide all others from a list. */
export function sizeOfMain(cloud: Cloud, project: string): number {
  try {
    const saves = cloud.vault.repository(project)
    const latest = saves?.branch('main')?.latest
    // latest can only be set if saves is, which is what the ! relies on.
    return latest === undefined ? 0 : saves!.size(latest)
  } catch (error) {
    // The failure goes to the log, since the caller sees only a 0, the same as for a project
    // without saves.
    console.error(error)
    return 0
  }
}
