import type { IncomingMessage, ServerResponse } from 'node:http'
import { branches } from '../store/branches.ts'
import type { Store } from '../store/database.ts'
import { isNotedErased, noteErased, UNSENT } from '../store/erased.ts'
import {
  ARRIVED_DAMAGED,
  missingParts,
  newSaves,
  pieceFrames,
  recordFrames,
  sliceFrames,
  slicesFrame,
  slicesToCome,
  takeParts,
  takeRecords,
} from '../store/exchange.ts'
import { compareLists, EMPTY_LIST, filesBelow, hasList } from '../store/file-lists.ts'
import {
  type Ask,
  type Coming,
  type Frame,
  frame,
  type Offer,
  type Offered,
  type Refusal,
  readFrames,
  sendFrames,
  TRANSFER_PREFIX,
} from '../store/frames.ts'
import { hasPiece, sizeOfPieces } from '../store/pieces.ts'
import { getSave, needSave, type Save, savesByPrefix } from '../store/saves.ts'
import { slicesIn } from '../store/slices.ts'
import { checkContent, isHistoryDamaged, lostContent, noteDamage, noteHistorySent } from './damage.ts'
import { refusalOf } from './push-refusals.ts'
import { branchOnVault, landPush } from './vault-push.ts'
import { storeOf } from './vault-repository.ts'
import type { Vault, VaultAccess, Visit } from './vault-types.ts'

const STRANGERS_MOST = 1024 * 1024

/** Answers one request of the engine. Never rejects: a refusal or a defect becomes an answer of its own. */
export async function handleVaultTransfer(
  request: IncomingMessage,
  response: ServerResponse,
  vault: Vault,
  access: VaultAccess,
): Promise<void> {
  try {
    const what = new URL(request.url ?? '', 'http://vault').pathname.slice(TRANSFER_PREFIX.length)
    const job = Object.hasOwn(JOBS, what) ? JOBS[what] : undefined
    if (!job || request.method !== 'POST')
      return refuse(response, { kind: 'other', message: 'the vault knows no such request' })
    const isKnown = access.knows?.(tokenOf(request)) ?? true
    const frames = isKnown ? readFrames(request) : readFrames(request, STRANGERS_MOST)
    const first = await frames.next()
    const ask = JSON.parse(first.done ? '{}' : first.value.bytes.toString()) as Ask
    const visit = visitOf(request, what, ask)
    const entry = await access.enter(visit)
    if (!entry.ok) return refuse(response, entry.why)
    const store = storeOf(vault.create(entry.repository))
    const asker = { repository: entry.repository, account: entry.account, token: visit.token }
    try {
      await job({ store, ask, asker, frames, access, response })
    } catch (error) {
      throw noteDamage(store, error)
    }
    response.end(frame({ kind: 'end' }))
  } catch (error) {
    const message = `the vault met a fault: ${(error as Error).message}`
    if (response.headersSent) response.end(frame({ kind: 'fault', message }))
    else refuse(response, { kind: 'other', message })
  }
}

type Job = {
  store: Store
  ask: Ask
  asker: { repository: string; account: string; token: string | undefined }
  frames: AsyncGenerator<Frame>
  access: VaultAccess
  response: ServerResponse
}

const JOBS: Record<string, (job: Job) => Promise<void>> = { create, learn, pieces, slices, offer, lack, land }

function tokenOf({ headers }: IncomingMessage): string | undefined {
  return /^Bearer (.+)$/i.exec(headers.authorization ?? '')?.[1]
}

function visitOf(request: IncomingMessage, what: string, { repository, address }: Ask): Visit {
  const token = tokenOf(request)
  const purpose =
    what === 'create' ? 'create' : what === 'offer' || what === 'lack' || what === 'land' ? 'push' : 'read'
  return { token, purpose, ...(repository ? { repository } : {}), ...(address ? { address } : {}) }
}

const STATUS: Record<Refusal['kind'], number> = {
  unauthenticated: 401,
  token_stale: 401,
  deleted: 404,
  unknown: 404,
  taken_down: 403,
  no_access: 403,
  busy: 503,
  already_exists: 409,
  other: 400,
}

function refuse(response: ServerResponse, why: Refusal): void {
  response.writeHead(STATUS[why.kind], { 'content-type': 'application/json' })
  response.end(JSON.stringify(why))
}

async function send(response: ServerResponse, frames: Iterable<Buffer>): Promise<void> {
  if (!(await sendFrames(response, frames))) throw new Error('the engine went away')
}

function answer(value: unknown): Buffer[] {
  return [frame({ kind: 'answer' }, JSON.stringify(value))]
}

async function create({ response, asker }: Job): Promise<void> {
  await send(response, answer({ repository: asker.repository }))
}

/** All branches by name, and the saves that the asker wants and lacks. */
async function learn({ store, ask, asker, response }: Job): Promise<void> {
  const all = branches(store).filter(branch => !branch.gone)
  const named = ask.branches ?? []
  const wanted = named === 'all' ? all : all.filter(({ id, name }) => named.includes(id) || named.includes(name))
  const saves = (ask.saves ?? []).flatMap(word => saveOf(store, word) ?? [])
  await send(response, answer({ repository: asker.repository, branches: all, saves: saves.map(save => save.id) }))
  const heads = [...wanted.flatMap(branch => branch.latest ?? []), ...saves.map(save => save.id)]
  await send(response, recordFrames(store, heads, ask.have ?? []))
}

function saveOf(store: Store, word: string): Save | undefined {
  const found = getSave(store, word)
  if (found) return found
  const some = /^[0-9a-f]{6,63}$/.test(word) ? savesByPrefix(store, word) : []
  return some.length === 1 ? some[0] : undefined
}

async function pieces({ store, ask, response }: Job): Promise<void> {
  if (ask.doubted)
    checkContent(
      store,
      (ask.pieces ?? []).map(([hash]) => hash),
    )
  const { wanted, bytes } = ask.content === undefined ? namedPieces(store, ask) : contentOf(store, ask.content)
  const coming: Coming = { pieces: wanted.length, bytes }
  await send(response, answer(coming))
  await send(response, pieceFrames(store, wanted, ask.slices === true))
}

/** Sends the slices named of some content, and then what all of it consists of. */
async function slices({ store, frames, response }: Job): Promise<void> {
  for await (const { head, bytes } of frames)
    if (head.kind === 'slices') await send(response, sliceFrames(store, head.hash, slicesIn(bytes)))
}

type Pieces = { wanted: [hash: string, parts: number][]; bytes: number }

function namedPieces(store: Store, { pieces: wanted = [] }: Ask): Pieces {
  const hashes = wanted.map(([hash]) => hash)
  return { wanted, bytes: sizeOfPieces(store, hashes) }
}

function contentOf(store: Store, files: string): Pieces {
  if (!hasList(store, files)) throw new Error('no save has these files')
  const hashes = new Set<string>()
  let bytes = 0
  for (const [, { hash, size }] of filesBelow(store, files)) {
    if (!hashes.has(hash)) bytes += size
    hashes.add(hash)
  }
  return { wanted: Array.from(hashes, hash => [hash, 0]), bytes }
}

/** Takes the saves of a push, judges it, and says which content is still to come. */
async function offer({ store, ask, asker, frames, access, response }: Job): Promise<void> {
  const say = (offered: Offered) => send(response, answer(offered))
  const have = ask.have ?? []
  // Whoever pushes sends the whole history once more when some of it is damaged here.
  const lost = isHistoryDamaged(store) ? have : have.filter(id => !getSave(store, id))
  if (lost.length > 0) {
    // The rest of the question is on its way, and the line is needed for the next one.
    for await (const _ of frames);
    await say({ lost })
    return
  }
  await takeRecords(store, frames)
  const made = ask.offer!
  noteHistorySent(store, branchOnVault(store, made))
  const latest = branchOnVault(store, made)?.latest
  const gained = savesGained(store, made.head)
  const judged = await refusalOf(store, asker, made, gained, access)
  if ('refusal' in judged) {
    await say({ outcome: 'refused', message: judged.refusal, latest })
    return
  }
  judgements.set(`${asker.repository} ${asker.account}`, { ...judged, offer: JSON.stringify([asker, made]) })
  const missing = missingContent(store, gained)
  // Text that was erased and is wanted again came with older saves.
  addMissingAtHead(store, made, missing)
  const wanted = [...missing]
  const named = new Set(wanted.map(([hash]) => hash))
  for (const hash of lostContent(store)) if (!named.has(hash)) wanted.push([hash, missingParts(store, hash) ?? 0])
  // A branch that is new to the vault gains what lies past the save it starts from.
  const held = latest ?? made.branch.start?.save
  await say({ wanted, behind: newSaves(store, [made.head], held ? [held] : []).length, latest, slices: true })
}

/**
 * What no branch has yet. An offer that was refused has left its saves here, and they are judged again with the next one;
 * what a branch has was judged when it came.
 */
function savesGained(store: Store, head: string): Save[] {
  const tips = branches(store).flatMap(branch => branch.latest ?? [])
  return newSaves(store, [head], tips)
}

/**
 * What was said to a person's last offer stands for the push that follows: for the same save and branch alone, and while
 * the branch stays where it was.
 */
const judgements = new Map<string, Judged & { offer: string }>()
type Judged = Exclude<Awaited<ReturnType<typeof refusalOf>>, { refusal: string }>

/** Content that new saves name and the store lacks, each piece with the parts that an earlier attempt brought. */
function missingContent(store: Store, saves: Save[]): Map<string, number> {
  const missing = new Map<string, number>()
  for (const save of saves) {
    const before = save.parents[0] === undefined ? EMPTY_LIST : needSave(store, save.parents[0]).files
    addMissing(store, before, save.files, missing)
  }
  return missing
}

function addMissingAtHead(store: Store, made: Offer, missing: Map<string, number>): void {
  const now = branchOnVault(store, made)?.latest
  addMissing(
    store,
    now === undefined ? EMPTY_LIST : needSave(store, now).files,
    needSave(store, made.head).files,
    missing,
  )
}

function addMissing(store: Store, before: string, after: string, missing: Map<string, number>): void {
  for (const change of compareLists(store, before, after)) {
    const hash = change.after?.hash
    if (hash === undefined || missing.has(hash) || isNotedErased(store, hash)) continue
    const parts = missingParts(store, hash)
    if (parts !== undefined) missing.set(hash, parts)
  }
}

/** Says which slices of the content named are still to come. */
async function lack({ store, frames, response }: Job): Promise<void> {
  const wanted = await slicesToCome(store, frames)
  await send(
    response,
    Array.from(wanted, ([hash, lacking]) => slicesFrame(hash, lacking)),
  )
}

/** Keeps the content that is still to come, and then moves the branch. */
async function land({ store, ask, asker, frames, access, response }: Job): Promise<void> {
  const [damaged] = await takeParts(store, frames)
  if (damaged !== undefined) throw new Error(ARRIVED_DAMAGED + damaged)
  const made = ask.offer!
  const now = branchOnVault(store, made)?.latest
  // Older saves may have lost content for good; the newest one must be whole, but for what was erased on purpose.
  const lacking = new Map<string, number>()
  addMissingAtHead(store, made, lacking)
  for (const hash of ask.erased ?? []) {
    lacking.delete(hash)
    // Else it would count as lost here.
    if (!hasPiece(store, hash)) noteErased(store, hash, UNSENT)
  }
  if (lacking.size > 0) {
    const message = 'Failed to store fragments: some of the content did not arrive; push again'
    await send(response, answer({ outcome: 'refused', message }))
    return
  }
  const key = `${asker.repository} ${asker.account}`
  const last = judgements.get(key)
  judgements.delete(key)
  let judged: Judged | undefined = last
  if (!judged || last?.offer !== JSON.stringify([asker, made]) || judged.before !== now) {
    const again = await refusalOf(store, asker, made, savesGained(store, made.head), access)
    if ('refusal' in again) {
      await send(response, answer({ outcome: 'refused', message: again.refusal }))
      return
    }
    judged = again
  }
  const done = landPush(store, asker, made, judged.judgement, access)
  await send(response, answer(done))
  // A merge made here is news to the one who pushed.
  if (done.outcome === 'merged')
    await send(response, recordFrames(store, [done.latest], [made.head, ...(ask.have ?? [])]))
}
