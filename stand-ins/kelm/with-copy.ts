import { resolve } from 'node:path'
import { branches } from '../store/branches.ts'
import { fact, mendIndexes, openStore, openToRead, setFact, sql } from '../store/database.ts'
import { mendList, renewList } from '../store/file-lists.ts'
import { noteNarrowed } from './content-rules.ts'
import { type Copy, closeCopy, lockCopy, openCopy, remoteUrl } from './copy.ts'
import { renewFromFolder } from './disk/renew-from-folder.ts'
import { recover, recoverLocked } from './disk/replace-files.ts'
import { dropScratch } from './disk/write-files.ts'
import { type Missing, missingFrom } from './missing-pieces.ts'
import { damagedStore, Failure } from './output/failure.ts'
import { positionOf } from './position.ts'
import { isOnline, type Run } from './run.ts'
import { bringPieces, learn, renewPiece, withVault } from './vault/vault.ts'

type Work<T> = (copy: Copy) => T | Promise<T>

/** Opens the run's copy to read it. */
export async function readCopy<T>(run: Run, work: Work<T>): Promise<T> {
  const read = async (copy: Copy) => {
    recover(copy)
    return fetching(run, copy, () => work(copy))
  }
  return inCopy(run, read, openToRead)
}

/**
 * Opens the run's copy to change its files or what is staged. Such runs take turns, each for as long as the change
 * itself takes: nobody waits for a transfer.
 */
export async function changeCopy<T>(run: Run, work: Work<T>): Promise<T> {
  return inCopy(run, copy => changing(run, copy, work))
}

export async function inCopy<T>(run: Run, work: Work<T>, open = openStore): Promise<T> {
  const copy = openCopy(resolve(run.folder, run.call.values.get('--repository') ?? '.'), open)
  try {
    return await work(copy)
  } finally {
    if (run.isResident && run.call.verb === 'stage' && process.platform !== 'win32') closeWithSave(copy)
    else {
      if (run.call.verb === 'commit') closeStaged()
      closeCopy(copy)
    }
  }
}

/** So long a save may take to follow. */
const STAGED_MS = 50
const staged: Copy[] = []

/**
 * Whoever closes a store last brings its journal into it and waits for the disk, twice. What is staged is mostly saved the
 * next moment, which then does so for both. Windows lets nobody move a folder while a file in it is open.
 */
function closeWithSave(copy: Copy): void {
  staged.push(copy)
  setTimeout(closeStaged, STAGED_MS)
}

function closeStaged(): void {
  for (const copy of staged.splice(0)) closeCopy(copy)
}

export async function changing<T>(run: Run, copy: Copy, work: Work<T>): Promise<T> {
  return fetching(run, copy, async () => {
    const lock = await lockCopy(copy)
    try {
      dropScratch(copy)
      recoverLocked(copy)
      noteSmallFiles(copy)
      return await work(copy)
    } finally {
      lock.release()
    }
  })
}

/** Should a power cut take the small files beside the store, it tells what they held. */
function noteSmallFiles(copy: Copy): void {
  if (fact(copy.store, 'repository') !== copy.repository) setFact(copy.store, 'repository', copy.repository)
  noteNarrowed(copy)
}

/** Does the work again once the vault has sent what it lacked. Offline it fails, and names what is missing. */
async function fetching<T>(run: Run, copy: Copy, work: () => T | Promise<T>): Promise<T> {
  const renewed = new Set<string>()
  let areMended = false
  for (let asked = ''; ; ) {
    try {
      return await work()
    } catch (error) {
      const missing = missingFrom(error)
      if (!missing && !areMended && mendIndexes(copy.store, error)) {
        areMended = true
        continue
      }
      if (!missing) throw error
      const { save, list, damaged, pieces = [] } = missing
      const address = save ?? list ?? damaged ?? pieces[0]!
      const question = `${Object.keys(missing)} ${address}`
      if (damaged && !renewed.has(damaged) && renewFromFolder(copy, damaged)) {
        renewed.add(damaged)
        continue
      }
      const isOnVault = branches(copy.store).some(branch => branch.remote !== undefined)
      if ((!isOnVault || asked === question) && mendedHere(copy, missing)) continue
      const lost = new Failure(`Address not found: ${address}-${address.slice(0, 32)}`)
      if (!isOnline(run) || !remoteUrl(copy) || asked === question) throw lost
      asked = question
      await withVault(run, copy, async vault => {
        const learnAll = () => learn(copy, vault, { branches: 'all', have: [] })
        if (save && wasHere(copy, save)) await learnAll()
        else if (save) await learn(copy, vault, { branches: [positionOf(copy).branch.name], saves: [save] })
        else if (list) await renewList(copy.store, list, learnAll)
        else if (damaged) await renewPiece(copy, vault, damaged)
        else await bringPieces(run, copy, vault, pieces)
      })
    }
  }
}

/** Mends what the disk has damaged and no vault has, or ends the run; false for what was never here. */
function mendedHere(copy: Copy, { save, list, damaged }: Missing): boolean {
  if (list && mendList(copy.store, list)) return true
  if (list || (save && wasHere(copy, save))) throw damagedStore()
  if (damaged)
    throw new Failure('content that this needs is damaged on this disk, and no vault has it: nothing was changed')
  return false
}

/** Whether the history here is built on a save: one that is missing then was damaged. */
function wasHere({ store }: Copy, save: string): boolean {
  if (branches(store).some(({ latest, remote }) => latest === save || remote === save)) return true
  return sql(store, 'select 1 from save where ? in (id, parent, other)').get(save) !== undefined
}
