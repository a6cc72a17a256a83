import { isId } from '../../src/base/ids.ts'
import { nodeOf } from '../../src/vault/rules/action-paths.ts'
import { branchById } from '../store/branches.ts'
import { type Store, sql } from '../store/database.ts'
import { erasedFiles, isErasedForAll, isNotedErased, noteErased } from '../store/erased.ts'
import { compareLists, EMPTY_LIST, fileAt, placeOf } from '../store/file-lists.ts'
import type { Offer } from '../store/frames.ts'
import { mergeSaves } from '../store/merge-saves.ts'
import { takenPlace } from '../store/own-places.ts'
import { hasPiece } from '../store/pieces.ts'
import { getSave, holds, needSave, type Save } from '../store/saves.ts'
import { type Account, accountById } from './accounts.ts'
import { definitionsAt } from './actions/definitions.ts'
import { endedRuns, keepRun, type Run, runByNumber } from './actions/runs.ts'
import { changedFiles, matchedFiles } from './actions/triggers.ts'
import type { Cloud } from './cloud-context.ts'
import { accessOf, projectById } from './projects.ts'
import { readToken } from './scoped-tokens.ts'
import { type Asker, branchOnVault, vaultChanges, vaultSave } from './vault-push.ts'
import type { PushAsked, PushJudgement, VaultAccess } from './vault-types.ts'

/** Why the vault does not take an offered push, whose new `saves` are here; else what its judgement was. */
export async function refusalOf(
  store: Store,
  asker: Asker,
  offer: Offer,
  saves: Save[],
  access: VaultAccess,
): Promise<{ refusal: string } | { judgement: PushJudgement & { take: true }; before: string | undefined }> {
  // People and routes name a branch by its name too: an id that reads as one would stand for another branch.
  if (!isId(offer.branch.id)) return { refusal: 'that is no id of a branch' }
  const taken = takenPlace(store, needSave(store, offer.head))
  if (taken !== undefined)
    return { refusal: `${taken} is in the place of what Velloran reads there: move it away first` }
  const known = branchOnVault(store, offer)
  const before = known?.latest
  if (before === undefined && !offer.unchecked && !(await startsWell(store, asker, offer, access))) {
    return { refusal: 'the save it starts from is not on that branch of the vault' }
  }
  const isHeld = before !== undefined && holds(store, before, offer.head)
  if (isHeld && !known?.gone) return { judgement: { take: true }, before }
  const behind = before !== undefined && !isHeld && !holds(store, offer.head, before)
  const merged = behind ? mergeSaves(store, needSave(store, before), needSave(store, offer.head)).merged : undefined
  // A file against a folder is left for a person, as a clash is.
  const clashes = (merged?.clashes.map(clash => clash.path) ?? []).concat(merged?.blocked ?? [])
  const back = isHeld ? [] : erasedComingBack(store, before, offer)
  const { bringBack } = offer
  const isWanted = (path: string) => bringBack === true || bringBack.includes(path)
  const unwanted = back.filter(({ path, hash }) => !isWanted(path) && isErasedForAll(store, hash))
  if (unwanted.length > 0) {
    const paths = unwanted.map(({ path }) => path).join(', ')
    return { refusal: `this save brings back ${paths}, erased from history: name them to bring them back` }
  }
  const asked: PushAsked = {
    ...asker,
    branch: known?.id ?? offer.branch.id,
    branchName: known?.name ?? offer.branch.name,
    before,
    head: offer.head,
    saves: saves.map(vaultSave),
    changes: isHeld ? [] : vaultChanges(store, before, offer.head),
    behind,
    clashes,
  }
  const judgement = await access.judge(asked)
  if (!judgement.take) return { refusal: judgement.message }
  if (behind && !offer.mayMerge) return { refusal: 'not a fast-forward: the branch moved on' }
  if (behind && judgement.whenBehind === 'diverged') return { refusal: 'the branch has diverged: sync to merge' }
  // Nobody can get a deleted branch to settle a clash with it: it comes back with both versions.
  if (!known?.gone && (merged?.blocked !== undefined || (clashes.length > 0 && judgement.whenBehind !== 'later'))) {
    return { refusal: 'fast-forward merge has conflicts: sync and merge locally' }
  }
  // What may come back is content like any other from now on.
  for (const { hash, id } of back) sql(store, 'delete from erased where hash = ? or context = ?').run(hash, madeOf(id))
  return { judgement, before }
}

/**
 * Whether a new branch may begin where it does: on a save that its parent holds. Saves that the parent does not take
 * from this person come with the branch, which is how they reach others.
 */
async function startsWell(
  store: Store,
  asker: Asker,
  { branch: { start } }: Offer,
  access: VaultAccess,
): Promise<boolean> {
  if (!start) return true
  const parent = branchById(store, start.branch)
  // Nobody can send a deleted branch first: that would bring it back.
  if (parent?.gone || holds(store, parent?.latest, start.save)) return true
  if (!parent) return false
  const { id, name, latest } = parent
  const { take } = await access.judge({
    ...{ ...asker, branch: id, branchName: name, before: latest, head: start.save },
    ...{ saves: [], changes: vaultChanges(store, latest, start.save), behind: false, clashes: [] },
  })
  return !take
}

type ComingBack = { path: string; hash: string; id: string }

/** Texts that were erased, and those that somebody made of one: a file keeps its id through every edit. */
function erasedComingBack(store: Store, before: string | undefined, offer: Offer): ComingBack[] {
  if (!sql(store, 'select 1 from erased limit 1').get()) return []
  const files = erasedFiles(store)
  const from = before === undefined ? EMPTY_LIST : needSave(store, before).files
  const now = needSave(store, offer.head).files
  // Where only one of its texts was erased, a file lives on with another, perhaps under a new name.
  const begun = getSave(store, before ?? offer.branch.start?.save ?? '')?.files ?? EMPTY_LIST
  const isListed = (path: string, id: string) =>
    fileAt(store, begun, path) !== undefined || placeOf(store, begun, now, id) !== undefined
  const found: ComingBack[] = []
  for (const { path, after } of compareLists(store, from, now)) {
    if (!after) continue
    const { hash, id } = after
    // Whoever deletes the file again sends their earlier saves without it, too.
    if (files.has(id) && !hasPiece(store, hash) && !isListed(path, id)) noteErased(store, hash, madeOf(id))
    if (isNotedErased(store, hash)) found.push({ path, hash, id })
  }
  return found
}

const madeOf = (id: string) => `made of ${id}`

/** The token was judged when the engine entered; here is asked what its holder may push. */
export function judgePush(cloud: Cloud, push: PushAsked): PushJudgement {
  const project = projectById(cloud.state, push.repository)
  const account = accountById(cloud.state, push.account)
  if (!project || !account) return { take: false, message: 'Not authorized to access repository' }
  if (push.branchName === 'main' && !accessOf(cloud.state, project, account).pushesMain) {
    return { take: false, message: 'main is protected on this project' }
  }
  if (account.pushRefused !== null) return { take: false, message: `the upload was refused: ${account.pushRefused}` }
  const closed = closedLink(cloud, push, account)
  if (closed !== undefined)
    return {
      take: false,
      message: `the link at ${closed} is of a project that is closed to you: only its people change it`,
    }
  const run = push.token === undefined ? undefined : runOfToken(cloud, push.token)
  if (run !== undefined) return judgeRunPush(cloud, push, run)
  const waits = judgeByActions(cloud, push)
  if (waits) return waits
  const forced = cloud.switches.pushes
  if (forced.times <= 0) return { take: true }
  forced.times--
  if (forced.refuse !== undefined) return { take: false, message: forced.refuse }
  return { take: true, ...(forced.whenBehind && { whenBehind: forced.whenBehind }) }
}

/** A link that a push adds, changes or removes though its project is closed to whoever pushes: its files would open to them. */
function closedLink(cloud: Cloud, { repository, saves }: PushAsked, account: Account): string | undefined {
  const project = cloud.vault.repository(repository)
  const linksOf = (save: string) => new Map(project?.links(save).map(link => [JSON.stringify(link), link]))
  const changed = saves.flatMap(({ id, parents }) => {
    const [now, before] = [linksOf(id), parents.map(linksOf)]
    const added = [...now].filter(([text]) => !before.some(links => links.has(text)))
    const removed = [...(before[0] ?? [])].filter(([text]) => !now.has(text) && before.every(links => links.has(text)))
    return [...added, ...removed].map(([, link]) => link)
  })
  return changed.find(link => {
    const linked = projectById(cloud.state, link.project)
    return linked?.deletedAt === null && !accessOf(cloud.state, linked, account).reads
  })?.path
}

/** The run whose save a token pushes: null when its machine no longer holds it, undefined for any other token. */
function runOfToken(cloud: Cloud, token: string): Run | null | undefined {
  const scope = readToken(cloud.state, token)
  if (scope?.kind !== 'repository' || scope.run === undefined) return undefined
  const run = runByNumber(cloud.state, scope.repository, scope.run.number)
  return run?.state === 'claimed' && run.lease?.id === scope.run.lease ? run : null
}

/** A run pushes one save, on top of the one that it was for and within what it may write. */
function judgeRunPush(cloud: Cloud, push: PushAsked, run: Run | null): PushJudgement {
  if (!run) return { take: false, message: "lease_gone: this run is no longer this machine's" }
  if (push.repository !== run.project || push.branch !== run.branch) {
    return { take: false, message: `a run of ${run.action} saves to the branch it ran on: ${run.branchName}` }
  }
  // A person's push brings a deleted branch back; a run that went on meanwhile does not.
  if (cloud.vault.repository(run.project)?.branch(run.branch)?.deleted) {
    return { take: false, message: 'run_stale: the branch was deleted while the run was going' }
  }
  if (push.before !== run.save || push.behind) {
    return { take: false, message: 'run_stale: the branch moved while the run was going' }
  }
  if (push.saves.length !== 1) return { take: false, message: 'a run pushes one save' }
  const roots = run.def.needs.write.map(nodeOf)
  const isWritable = (path: string) => {
    if (path.split('/')[0]!.toLowerCase() === '.velloran') return false
    return roots.some(root => root === '' || path === root || path.startsWith(`${root}/`))
  }
  const paths = push.changes.flatMap(({ path, from }) => (from === undefined ? [path] : [from, path]))
  const stray = paths.find(path => !isWritable(path))
  if (stray !== undefined) return { take: false, message: `${stray} is not named under needs.write of ${run.action}` }
  keepRun(cloud.state, { ...run, made: push.head })
  return { take: true, whenBehind: 'diverged' }
}

/**
 * What a project's required actions have to say of a push to main; undefined when they let it pass. They run on another
 * branch first, so a project's first save waits for none.
 */
function judgeByActions(cloud: Cloud, push: PushAsked): PushJudgement | undefined {
  const { repository, branchName, before, head, behind } = push
  const saves = cloud.vault.repository(repository)
  if (!saves || branchName !== 'main' || before === undefined) return undefined
  const files = changedFiles(push.changes)
  const required = [head, ...(behind ? [before] : [])]
    .flatMap(save => definitionsAt(saves, save))
    .filter(({ required, on }) => required && matchedFiles(on.push, branchName, files))
  if (required.length === 0) return undefined
  // What the two sides come to together has passed nothing yet.
  if (behind) return { take: true, whenBehind: 'diverged' }
  const hasPassed = (action: string) =>
    endedRuns(cloud.state, repository, action)
      .filter(({ outcome }) => outcome === 'ok' || outcome === 'nothing')
      // A branch brought to main may end in a save of its own, with the same files.
      .some(({ save, made }) => [save, made].some(passed => passed && saves.changes(passed, head).length === 0))
  const missing = required.map(({ id }) => id).filter(id => !hasPassed(id))
  if (missing.length === 0) return undefined
  const list = `${missing.join(', ')} (save ${head})`
  return { take: false, message: `main takes a save only once its required actions have passed: ${list}.` }
}
