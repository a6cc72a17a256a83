/*
 * Runs a copy's exchanges with its vault and puts what comes back into the store. `talk` opens a
 * connection, lends it to one piece of work and closes it afterwards, turning refusals and silence
 * into failures with words for the user; the functions that take a `Connection` are such work. A
 * question gives a stream of frames: `learn` and `bring` read the answer off its front, then hand
 * the rest of the same stream to the store. Content announced as a list of slices needs a second
 * question, for the slices that are lacking here.
 */
import { branches, keepBranch } from '../../store/branches.ts'
import { atomically } from '../../store/database.ts'
import { noteErased } from '../../store/erased.ts'
import {
  type Arrived,
  missingPieces,
  partsIn,
  slicesFrame,
  slicesToCome,
  takeParts,
  takeRecords,
} from '../../store/exchange.ts'
import type { Ask, Coming, Frame, Learnt } from '../../store/frames.ts'
import { finishPiece, forgetPiece, keepLaterPart } from '../../store/pieces.ts'
import { getSave } from '../../store/saves.ts'
import { bytesOf, dropDamaged, type Slice, slicesIn, slicesOf } from '../../store/slices.ts'
import { type Copy, remoteUrl } from '../copy.ts'
import { Failure } from '../output/failure.ts'
import { sizeWords } from '../output/size-words.ts'
import { isOnline, type Run } from '../run.ts'
import { vaultOrigin } from './vault-address.ts'
import {
  askVault,
  type Connection,
  connect,
  disconnect,
  type Patience,
  VaultRefused,
  VaultSilent,
} from './vault-client.ts'
import { refusalWords } from './vault-words.ts'

/** Speaks with the vault that this copy belongs to, and with no other: the run's token goes there. */
export async function withVault<T>(run: Run, copy: Copy, work: Talk<T>, patience?: Patience): Promise<T> {
  if (!isOnline(run)) throw new Failure('this asks the vault, and the run is an offline one')
  const remote = remoteUrl(copy)
  if (!remote) throw new Failure('No remote configured')
  return talk(run, vaultOrigin(remote), work, patience)
}

type Talk<T> = (vault: Connection) => Promise<T>

/** The vault did not answer. */
export class OutOfReach extends Failure {}
/** The vault wants another token. */
export class TokenRefused extends Failure {}

export async function talk<T>(run: Run, address: string, work: Talk<T>, patience?: Patience): Promise<T> {
  // `||` rather than `??` lets an empty flag value fall through to the environment, and an empty
  // variable count as no token at all.
  const token = run.call.values.get('--access-token') || run.env.VELLORAN_VAULT_JWT || undefined
  const vault = connect(address, token, run.env.VELLORAN_VAULT_JWT_NEXT, patience)
  try {
    return await work(vault)
  } catch (error) {
    if (error instanceof VaultRefused) {
      // Without a token, "unauthenticated" stays a plain `Failure`: `TokenRefused` is kept for a
      // token that was given and turned down.
      const isToken = token !== undefined && ['unauthenticated', 'token_stale'].includes(error.why.kind)
      throw new (isToken ? TokenRefused : Failure)(refusalWords(error.why))
    }
    // `answerIn` throws `VaultSilent` too, so a stream that ends before its answer also surfaces
    // as `OutOfReach`.
    if (error instanceof VaultSilent) throw new OutOfReach(`Disconnected: the vault at ${address} does not answer`)
    throw error
  } finally {
    // Runs on success and on failure alike, so the work must have read all it needs from its
    // frames before its promise settles.
    disconnect(vault)
  }
}

/**
 * Brings the saves of these branches, or single ones, that are not here yet, and notes where the vault's branches stand.
 * `heard` is told as soon as the vault has answered.
 */
export async function learn(
  copy: Copy,
  vault: Connection,
  wanted: Pick<Ask, 'branches' | 'saves' | 'have'>,
  heard?: (learnt: Learnt) => void,
): Promise<Learnt> {
  const { store } = copy
  // Both ends of each branch are offered, ours and the vault's last known one. The set drops the
  // duplicate when they are equal, and the filter below drops ends whose save is not here.
  const tips = new Set(branches(store).flatMap(({ latest, remote }) => [latest, remote]))
  const have = [...tips].filter(id => id !== undefined && getSave(store, id)) as string[]
  // `wanted` is spread last, so a caller's own `have` replaces the one worked out above.
  const question: Ask = { repository: copy.repository, have, ...wanted }
  const frames = askVault(vault, 'learn', question)
  const learnt = answerIn<Learnt>(await frames.next())
  heard?.(learnt)
  await takeRecords(store, frames)
  const named = wanted.branches ?? []
  // Comes after `takeRecords`, so a stream that breaks off leaves every `remote` as it was. Only
  // branches that were asked for are touched: with `wanted` as `{}` none is, with "all" each is.
  // One that was asked for but is absent from the answer gets `remote` undefined.
  atomically(store, () => {
    for (const ours of branches(store)) {
      if (named !== 'all' && !named.includes(ours.name) && !named.includes(ours.id)) continue
      const theirs = learnt.branches.find(one => one.id === ours.id || one.name === ours.name)
      keepBranch(store, { ...ours, remote: theirs?.latest })
    }
  })
  return learnt
}

/** The answer to a question that brings nothing else. */
export async function onlyAnswer<T>(frames: AsyncGenerator<Frame>): Promise<T> {
  const answer = answerIn<T>(await frames.next())
  // Reads the stream to its end, though nothing more is expected of it.
  for await (const _ of frames);
  return answer
}

export function answerIn<T>(next: IteratorResult<Frame>): T {
  if (next.done || next.value.head.kind !== 'answer') throw new VaultSilent('the vault gave no answer')
  return JSON.parse(next.value.bytes.toString()) as T
}

/** Brings content that is not here. What arrived before a break stays, and is not asked for again. */
export async function bringPieces(
  run: Run,
  copy: Copy,
  vault: Connection,
  hashes: string[],
  repository = copy.repository,
): Promise<void> {
  // The boolean that `bring` gives is dropped here; content that stays lost is found in
  // `copy.lost`.
  const pieces = missingPieces(copy.store, hashes)
  await bring(run, copy, vault, { repository, pieces, slices: true })
}

/**
 * Brings all content of a file list to a new copy, which has none; `arrived` is given it on the way. Answers whether all of
 * it came whole at once.
 */
export async function bringContent(
  run: Run,
  copy: Copy,
  vault: Connection,
  files: string,
  arrived?: (parts: Arrived[]) => Promise<void>,
): Promise<boolean> {
  return bring(run, copy, vault, { repository: copy.repository, content: files, slices: true }, arrived)
}

/**
 * Works in at most two rounds. The first collects the hashes that were lost or came in doubtful;
 * the second asks for those again with `doubted` set, and what fails then is added to `copy.lost`
 * instead of being asked for a third time.
 */
async function bring(
  run: Run,
  copy: Copy,
  vault: Connection,
  ask: Ask,
  arrived?: (parts: Arrived[]) => Promise<void>,
): Promise<boolean> {
  const frames = askVault(vault, 'pieces', ask)
  const coming = answerIn<Coming>(await frames.next())
  const total = sizeWords(coming.bytes)
  let bytes = 0
  let done = 0
  let told = 0
  const large: Frame[] = []
  const doubted: string[] = []
  // Serves both `takeParts` calls below, so the counters and `doubted` run on from whole pieces to
  // slices.
  const take = (one: Frame, parts: Arrived[]) => {
    const { head } = one
    if (head.kind === 'lost') doubted.push(head.hash)
    if (head.kind === 'slices') large.push(one)
    if (head.kind === 'erased') noteErased(copy.store, head.hash)
    if (head.kind === 'slice') bytes += head.size ?? one.bytes.length
    bytes += parts.reduce((sum, part) => sum + (part.size ?? part.bytes.length), 0)
    // An erased or cut piece counts as one file done. Otherwise a file counts at its last part: a
    // frame of three parts, two of them last ones, adds 2.
    done += head.kind === 'erased' || head.kind === 'cut' ? 1 : parts.filter(part => part.last).length
    // Progress is told at most once in 200 ms; `told` starts at 0, so the first frame is reported
    // straight away.
    if (Date.now() - told >= 200) {
      run.out.progress(`Syncing ${done}/${coming.pieces} files, ${sizeWords(bytes)}/${total}`)
      told = Date.now()
    }
    return arrived?.(parts)
  }
  doubted.push(...(await takeParts(copy.store, frames, take)))
  if (large.length > 0) {
    const lacking = await slicesToCome(copy.store, large)
    // Slices that are here already count as synced. With a list of 10 MB of which 3 MB are
    // lacking, 7 MB are added now and the other 3 MB as their frames arrive.
    for (const { head, bytes: list } of large)
      if (head.kind === 'slices') bytes += bytesOf(slicesIn(list)) - bytesOf(lacking.get(head.hash)!)
    doubted.push(...(await takeParts(copy.store, askSlices(vault, ask.repository!, lacking), take)))
  }
  if (doubted.length === 0) return true
  const { repository } = ask
  // The second round ends here, which is what stops the recursion. The first round answers false
  // even when the second brings everything, because `arrived` is not handed on and has not seen
  // those pieces.
  if (ask.doubted) copy.lost = new Set([...(copy.lost ?? []), ...doubted])
  else
    await bring(run, copy, vault, {
      repository,
      pieces: missingPieces(copy.store, doubted),
      slices: true,
      doubted: true,
    })
  return false
}

function askSlices(vault: Connection, repository: string, lacking: Map<string, Slice[]>): AsyncGenerator<Frame> {
  // One question frame for each piece, in the order of the map.
  const questions = Array.from(lacking, ([hash, slices]) => slicesFrame(hash, slices))
  return askVault(vault, 'slices', { repository }, questions)
}

/** Has the vault send content once more that this disk has damaged; what it does not have either stays as it is. */
export async function renewPiece({ store, repository }: Copy, vault: Connection, hash: string): Promise<void> {
  const large: Frame[] = []
  for await (const frame of askVault(vault, 'pieces', { repository, pieces: [[hash, 0]], slices: true })) {
    // A list of slices is only set aside here; content sent whole is stored part by part in the
    // loop below.
    if (frame.head.kind === 'slices') large.push(frame)
    for (const { part, last, ...arrived } of partsIn(frame)) {
      if (last) finishPiece(store, hash, arrived)
      else keepLaterPart(store, hash, part, arrived)
    }
  }
  if (large.length === 0) return
  // The order matters: the slices are looked up while the piece is still on record, and
  // `slicesToCome` runs after the damaged ones are dropped, so that it can count them as lacking.
  dropDamaged(store, slicesOf(store, hash))
  forgetPiece(store, hash)
  await takeParts(store, askSlices(vault, repository, await slicesToCome(store, large)))
}
