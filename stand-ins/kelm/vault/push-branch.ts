/*
 * Pushes one branch to the vault and notes the result in the copy's store. The saves are offered
 * first, and the vault's reply names the content it wants; that content is then streamed, with
 * large pieces cut down to the slices the vault lacks. Both requests can be repeated: the offer
 * when the vault lacks saves it was thought to have, the landing when a piece arrives damaged. The
 * branch record is changed only after a landing that was not refused.
 */
import { type Branch, branchById, dropBranch, followBranch, keepBranch } from '../../store/branches.ts'
import { atomically, fact, setFact, sql } from '../../store/database.ts'
import { isErased } from '../../store/erased.ts'
import {
  ARRIVED_DAMAGED,
  HISTORY_DAMAGED,
  partFrames,
  recordFrames,
  sliceFrames,
  slicesFrame,
  takeRecords,
} from '../../store/exchange.ts'
import type { Offer, Offered, PushAnswer, Wanted } from '../../store/frames.ts'
import { isInSlices, sizeOfPieces } from '../../store/pieces.ts'
import { getSave, NO_SAVE, needSave } from '../../store/saves.ts'
import { bytesOf, type Slice, slicesIn, slicesOf } from '../../store/slices.ts'
import type { Copy } from '../copy.ts'
import { renewFromFolder } from '../disk/renew-from-folder.ts'
import { Failure } from '../output/failure.ts'
import { sizeWords } from '../output/size-words.ts'
import type { Run } from '../run.ts'
import { answerIn, learn, onlyAnswer } from './vault.ts'
import { askVault, type Connection, VaultRefused } from './vault-client.ts'
import { refusalWords } from './vault-words.ts'

const NOTHING_TO_SEND = 'already pushed and at remote latest'

/** Sends what the vault lacks of a branch, in two requests: its saves, then the content that the vault asks for. */
export async function pushBranch(run: Run, copy: Copy, vault: Connection, branch: Branch): Promise<void> {
  const { out } = run
  const head = branch.latest
  // Without a save of its own the branch has nothing to offer, so the vault is asked only for
  // where it stands.
  if (head === undefined) {
    const { branches } = await learn(copy, vault, {})
    out.line(`Remote latest revision is ${branches.find(one => one.id === branch.id)?.latest ?? NO_SAVE}`)
    out.line(NOTHING_TO_SEND)
    return
  }
  const offer = offerOf(run, branch, head)
  const wanted = await offerSaves(copy, vault, offer).catch(error => {
    const isReader = error instanceof VaultRefused && error.why.kind === 'no_access'
    throw isReader ? new Failure(`Failed to store fragments, remote error: ${refusalWords(error.why)}`) : error
  })
  out.line(`Remote latest revision is ${wanted.latest ?? NO_SAVE}`)
  if ('message' in wanted) throw new Failure(wanted.message)
  const answer = await landWhole(run, copy, vault, offer, wanted)
  if (answer.outcome === 'refused') throw new Failure(answer.message)
  // Runs for 'nothing' as well, so the remote position is noted even when no content was needed. A
  // refusal has thrown before this and leaves the branch record alone.
  settle(copy, branch, answer)
  if (answer.outcome === 'nothing') {
    out.line(NOTHING_TO_SEND)
    return
  }
  if (answer.outcome === 'merged') out.line('fast-forward merged on server')
  if (answer.outcome === 'accepted') out.line('Accepted: merged onto the branch behind this answer.')
  out.line(`Pushed revision ${needSave(copy.store, head).number} -> ${head}`)
}

function offerOf({ call, env }: Run, { id, name, start }: Branch, head: string): Offer {
  const back = env.KELM_BRING_BACK ?? ''
  return {
    branch: { id, name, start },
    head,
    mayMerge: call.flags.has('--fast-forward-merge'),
    unchecked: env.KELM_UNCHECKED_MAX === '0',
    bringBack: back === '1' ? true : back.split(',').filter(Boolean).map(decodeURIComponent),
  }
}

async function offerSaves(copy: Copy, vault: Connection, offer: Offer): Promise<Exclude<Offered, { lost: string[] }>> {
  const { store } = copy
  const rows = sql<{ remote: string }>(store, 'select distinct remote from branch where remote is not null').all()
  // The last known remote saves of all branches count, not just those of the pushed one.
  let have = rows.map(row => row.remote)
  for (;;) {
    const ask = { repository: copy.repository, offer, have }
    const asked = onlyAnswer<Offered>(askVault(vault, 'offer', ask, recordFrames(store, [offer.head], have)))
    const answer = await asked.catch(error => {
      // Damaged history gives up every known save at once. The next round then asks with an empty
      // list, and the same fault is thrown on instead of being tried again.
      if (have.length > 0 && faultIn(error).includes(HISTORY_DAMAGED)) return { lost: have }
      throw error
    })
    if (!('lost' in answer)) return answer
    // A vault that was made anew, or is damaged, does not have what this copy once sent.
    const { lost } = answer
    // With `have` at a and b and b reported lost, the next round claims only a and builds its
    // records from that shorter list.
    have = have.filter(id => !lost.includes(id))
  }
}

/**
 * Lands a push although the disk has damaged some of its content: that is taken from the working files, or counts as lost.
 * The vault tells by its name what arrived damaged.
 */
async function landWhole(
  run: Run,
  copy: Copy,
  vault: Connection,
  offer: Offer,
  wanted: Wanted,
  damaged: ReadonlyMap<string, 'renewed' | 'lost'> = new Map(),
): Promise<PushAnswer> {
  try {
    // The `await` is needed: without it a rejected landing would leave this function past the
    // catch below.
    return await land(run, copy, vault, offer, wanted, hash => damaged.get(hash) === 'lost')
  } catch (error) {
    const hash = faultIn(error).split(ARRIVED_DAMAGED)[1]
    // The text after the mark is the hash. A hash that is already in the map has had its second
    // chance, so the same piece can't cause endless retries.
    if (hash === undefined || damaged.has(hash)) throw error
    const now = renewFromFolder(copy, hash) ? 'renewed' : 'lost'
    // Offered again before the retry, so that the next landing works from a fresh list of wanted
    // pieces.
    const again = await offerSaves(copy, vault, offer)
    if ('message' in again) throw new Failure(again.message)
    return landWhole(run, copy, vault, offer, again, new Map(damaged).set(hash, now))
  }
}

/** What the vault said of a fault of its own. */
function faultIn(error: unknown): string {
  // Only a refusal of kind 'other' passes its message on; callers search it for the marks of
  // damaged history or damaged content.
  return error instanceof VaultRefused && error.why.kind === 'other' ? error.why.message : ''
}

async function land(
  run: Run,
  copy: Copy,
  vault: Connection,
  offer: Offer,
  { wanted, behind, slices }: Wanted,
  isLost: (hash: string) => boolean,
): Promise<PushAnswer> {
  const { out } = run
  if (behind > 0) {
    out.line(`${behind} revision(s) ahead of remote`)
    out.line(`Pushing ${wanted.length} fragment(s)`)
    out.flush()
  }
  // Slices are used only if the vault's reply allows them and the piece is stored that way here. A
  // lost piece is left out, as its slices are not to be sent.
  const large = slices ? wanted.flatMap(([hash]) => (isInSlices(copy.store, hash) && !isLost(hash) ? hash : [])) : []
  const lacking = await slicesLacking(copy, vault, large)
  // A large piece that the vault gave no slice answer for is not in `lacking`, so it counts and
  // travels as a whole.
  const whole = wanted.flatMap(([hash]) => (lacking.has(hash) ? [] : hash))
  const total = sizeOfPieces(copy.store, whole) + bytesOf([...lacking.values()].flat())
  function* content(): Generator<Buffer> {
    let sent = 0
    let told = 0
    for (const [index, [hash, parts]] of wanted.entries()) {
      const some = lacking.get(hash)
      const frames = some ? sliceFrames(copy.store, hash, some) : partFrames(copy.store, hash, parts)
      // A lost piece sends no frames but keeps its place in the fragment count.
      for (const one of isLost(hash) ? [] : frames) {
        yield one
        // Capped so that progress can't pass the total: with 90 of 100 sent, a frame of 20 gives
        // 100, not 110.
        sent = Math.min(total, sent + one.length)
        if (Date.now() - told < 200) continue
        out.progress(`Push ${index + 1}/${wanted.length} fragment(s), ${sizeWords(sent)}/${sizeWords(total)}`)
        told = Date.now()
      }
    }
  }
  const erased = wanted.flatMap(([hash]) => (isErased(copy.store, hash) ? hash : []))
  const ask = { repository: copy.repository, offer, erased }
  const answers = askVault(vault, 'land', ask, content())
  // The first answer is the verdict; the rest of the same stream holds records, which takeRecords
  // reads below. Taking them in the other order would mix the two up.
  const answer = answerIn<PushAnswer>(await answers.next())
  if (answer.outcome !== 'refused' && answer.outcome !== 'nothing') {
    out.progress(`Push ${wanted.length}/${wanted.length} fragment(s), ${sizeWords(total)}/${sizeWords(total)}`)
    out.line(`Pushed ${wanted.length} fragment(s), ${sizeWords(total)}`)
  }
  await takeRecords(copy.store, answers)
  return answer
}

/** Which slices of large content the vault does not have. */
async function slicesLacking(copy: Copy, vault: Connection, large: string[]): Promise<Map<string, Slice[]>> {
  const lacking = new Map<string, Slice[]>()
  // With no large pieces the extra request is spared.
  if (large.length === 0) return lacking
  const questions = large.map(hash => slicesFrame(hash, slicesOf(copy.store, hash)))
  for await (const { head, bytes } of askVault(vault, 'lack', { repository: copy.repository }, questions))
    if (head.kind === 'slices') lacking.set(head.hash, slicesIn(bytes))
  return lacking
}

/** Notes where the vault stands now, and the id that it knows the branch by. */
function settle(copy: Copy, pushed: Branch, { latest, branch: id }: Exclude<PushAnswer, { outcome: 'refused' }>): void {
  const { store } = copy
  atomically(store, () => {
    // Read again inside the transaction, and before the drop below, so that what the store now
    // holds of the branch is carried over to the new id.
    const now = branchById(store, pushed.id) ?? pushed
    // The vault may answer with another id for the branch. The old entry then gives way to the new
    // one, and the copy's current branch moves along if it was this one.
    if (id !== pushed.id) {
      dropBranch(store, pushed.id)
      followBranch(store, pushed.id, id)
      if (fact(store, 'branch') === pushed.id) setFact(store, 'branch', id)
    }
    // `remote` moves only to a save that this store holds, which is why the answer's records are
    // taken in before this runs. Otherwise the former value stays.
    keepBranch(store, { ...now, id, remote: getSave(store, latest) ? latest : now.remote })
  })
}
