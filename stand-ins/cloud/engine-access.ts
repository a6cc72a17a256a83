/*
 * Decides what an engine may do with a project and carries out what follows once it has pushed. A
 * visit is either let in, with the ids of the project and the account, or refused with a reason;
 * one that creates a project also lists it in the state. When a branch has moved, listeners are
 * told, tagged files are moved and actions run. A push that is accepted before it is merged waits
 * in the `accepted` table, and its row goes only after `landPush` has landed it.
 */
import { isId } from '../../src/base/ids.ts'
import type { Refusal } from '../store/frames.ts'
import { NO_SAVE } from '../store/saves.ts'
import { runActionsAfter } from './actions/triggers.ts'
import { isAddress, nameOfAddress, takeIntent } from './addresses.ts'
import type { Cloud } from './cloud-context.ts'
import type { CloudState } from './cloud-state.ts'
import { accessOf, insertProject, projectAt, projectById, raiseScope, serveLink, touchProject } from './projects.ts'
import { judgePush } from './push-refusals.ts'
import { enterProject, staleness, tokenHolder } from './scoped-tokens.ts'
import { moveTaggedFiles } from './tags.ts'
import type { AcceptedPush, BranchMove, Entry, VaultAccess, Visit } from './vault-types.ts'

/** What the cloud answers while an engine clones, syncs or pushes. */
export function engineAccess(cloud: () => Cloud): VaultAccess {
  // The cloud is asked for anew at each call, so this object can be made before there is a cloud
  // to return.
  return {
    knows: token => tokenHolder(cloud(), token).ok,
    enter: visit => enter(cloud(), visit),
    judge: push => judgePush(cloud(), push),
    moved: move => moved(cloud(), move),
    accepted: push => accepted(cloud(), push),
  }
}

function enter(cloud: Cloud, visit: Visit): Entry {
  // Creating goes its own way, because `enterProject` needs a project that is there.
  if (visit.purpose === 'create') return createProject(cloud, visit)
  const entry = enterProject(cloud, visit)
  if (entry.ok) {
    const { project, account } = entry
    if (visit.purpose === 'push' && project.linkWaits) serveLink(cloud.state, project.id)
    return { ok: true, repository: project.id, account: account.id }
  }
  // Only a visit without a token is told that a project is unknown or deleted. One with a token
  // gets the refusal of `enterProject` unchanged.
  return visit.token === undefined ? refused(goneProject(cloud, visit) ?? entry.why) : entry
}

/** The hub gives no token for a project that is gone; the engine must be told so without one. */
function goneProject(cloud: Cloud, { repository, address }: Visit): Refusal | undefined {
  const project =
    repository === undefined ? projectAt(cloud.state, address ?? '') : projectById(cloud.state, repository)
  if (!project) return { kind: 'unknown' }
  // For a project that still exists this gives nothing, and the caller falls back to its first
  // refusal.
  return project.deletedAt === null ? undefined : { kind: 'deleted' }
}

/** Lists a new project at its address, as its intent says. */
function createProject(cloud: Cloud, visit: Visit): Entry {
  const holder = tokenHolder(cloud, visit.token)
  if (!holder.ok) return holder
  const { account, token } = holder
  const stale = staleness(cloud, token)
  if (stale) return refused(stale)
  // Id and address are lower-cased before any check or lookup, so `Notes` and `notes` count as one
  // address. A missing value becomes an empty string and is left to the checks below.
  const id = (visit.repository ?? '').toLowerCase()
  const address = (visit.address ?? '').toLowerCase()
  if (token.kind !== 'account') return refused({ kind: 'unauthenticated' })
  if (!isId(id)) return refused({ kind: 'other', message: 'that is not a repository id' })
  if (!isAddress(address)) return refused({ kind: 'other', message: `${address} is not a project address` })
  // The saves' place is made first: a project that is listed always has one.
  cloud.vault.create(id)
  // Checks and insert share one immediate transaction, so no other writer can take the id or the
  // address in between. Refusals are returned, not thrown.
  return cloud.state
    .transaction((): Entry => {
      const known = projectById(cloud.state, id)
      if (known && known.deletedAt !== null) return refused({ kind: 'deleted' })
      // This stands before the answers that concern the address, so only an account that may write
      // learns where the project is listed.
      if (known && accessOf(cloud.state, known, account).role !== 'write') {
        return refused({ kind: 'other', message: 'this project is in the cloud already, and you may not write to it' })
      }
      if (known && known.address === address) return refused({ kind: 'already_exists' })
      if (known) return refused({ kind: 'other', message: `this project is in the cloud at ${known.address}` })
      if (projectAt(cloud.state, address)) {
        return refused({ kind: 'other', message: `the address ${address} belongs to another project` })
      }
      // Comes after the last refusal, so a visit that is turned down leaves the intent untouched.
      const { team, publicLink, region } = takeIntent(cloud.state, address, account)
      const displayName = nameOfAddress(address)
      insertProject(cloud.state, { id, address, displayName, owner: account.id, team, region, publicLink })
      return { ok: true, repository: id, account: account.id }
    })
    .immediate()
}

function moved(cloud: Cloud, move: BranchMove): void {
  const { repository, branch, branchName, before, head, merged, superposed, superposedPaths } = move
  touchProject(cloud.state, repository)
  const saves = cloud.vault.repository(repository)
  // Links are compared as JSON text, so their order counts too. A branch without an earlier save
  // starts from `[]`: if its head has links, the scope is raised; if it has none, nothing happens.
  const linksOf = (save: string | undefined) => JSON.stringify(save === undefined ? [] : (saves?.links(save) ?? []))
  // A token names the linked projects that it opens.
  if (linksOf(before) !== linksOf(head)) raiseScope(cloud.state, repository)
  // A new branch has no save before, which `NO_SAVE` stands for. Empty lists are left out of the
  // message altogether.
  cloud.bells.ring(repository, {
    kind: 'head',
    branch,
    name: branchName,
    before: before ?? NO_SAVE,
    head,
    ...(!cloud.switches.bells.headWithoutSave && { save: head }),
    ...(merged.length > 0 && { saves: merged }),
    ...(superposed.length > 0 && { superposed }),
  })
  moveTaggedFiles(cloud, move)
  for (const save of superposed)
    cloud.bells.ring(repository, { kind: 'superposed', save, paths: superposedPaths, head })
  // This transaction covers the actions alone; the bells above have rung by then.
  cloud.state.transaction(() => runActionsAfter(cloud, move)).immediate()
}

function accepted(cloud: Cloud, push: AcceptedPush): void {
  // Stored before the timer is set, so a push still waiting when the process ends isn't lost. If
  // `landAfterMs` is null no timer is set and the row stays; 0 still lands it in a later turn, not
  // within this call.
  keepAccepted(cloud.state, push)
  const { landAfterMs } = cloud.switches
  if (landAfterMs !== null) setTimeout(() => landPush(cloud, push), landAfterMs)
}

/** Merges a push that was taken before. */
export function landPush(cloud: Cloud, push: AcceptedPush): void {
  try {
    cloud.vault.repository(push.repository)?.land(push, cloud.access)
    // Dropped only after landing: if `land` throws, the row remains for another try.
    dropAccepted(cloud.state, push)
  } catch (error) {
    // It is tried again at the next start.
    console.error(error)
  }
}

function refused(why: Refusal): Entry {
  return { ok: false, why }
}

/** Pushes that were answered as taken and are still to be merged; they outlive the cloud's end. */
export function acceptedPushes(state: CloudState): AcceptedPush[] {
  // Ordered by row, so that pushes come out in the order in which they were stored.
  return state.prepare('SELECT repository, account, branch, save FROM accepted ORDER BY rowid').all() as AcceptedPush[]
}

function keepAccepted(state: CloudState, push: AcceptedPush): void {
  state
    .prepare('INSERT OR REPLACE INTO accepted (repository, account, branch, save) VALUES (?, ?, ?, ?)')
    .run(push.repository, push.account, push.branch, push.save)
}

function dropAccepted(state: CloudState, push: AcceptedPush): void {
  state.prepare('DELETE FROM accepted WHERE repository = ? AND save = ?').run(push.repository, push.save)
}
