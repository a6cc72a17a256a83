import { resolve } from 'node:path'
import { ListNotHere } from '../store/file-lists.ts'
import { hasPiece } from '../store/pieces.ts'
import { SaveNotHere } from '../store/saves.ts'
import type { Call } from './arguments.ts'
import { type Copy, closeCopy, lockCopy, openCopy } from './copy.ts'
import { Failure } from './failure.ts'
import type { Output } from './output.ts'
import { recover, recoverLocked } from './replace-files.ts'

/** One run of `kelm`, in a process of its own or in a resident one. */
export type Run = { call: Call; folder: string; env: NodeJS.ProcessEnv; out: Output }

export function isOnline(run: Run): boolean {
  return !run.call.flags.has('--offline')
}

export class PiecesNotHere extends Error {
  constructor(readonly hashes: string[]) {
    super('content is not here')
  }
}

/** Refuses to go on, before anything has moved, while content that the run needs is not here. */
export function needPieces(copy: Copy, hashes: Iterable<string | undefined>): void {
  const missing = new Set<string>()
  for (const hash of hashes) if (hash !== undefined && !hasPiece(copy.store, hash)) missing.add(hash)
  if (missing.size > 0) throw new PiecesNotHere([...missing])
}

/** Opens the run's copy to read it. The work is done again when the vault had to be asked for something first. */
export async function readCopy<T>(run: Run, work: (copy: Copy) => T | Promise<T>): Promise<T> {
  const copy = openCopy(folderOf(run))
  try {
    recover(copy)
    return await withVault(run, copy, work)
  } finally {
    closeCopy(copy)
  }
}

/** Opens the run's copy to change its files or what is staged; such runs take turns. */
export async function changeCopy<T>(run: Run, work: (copy: Copy) => T | Promise<T>): Promise<T> {
  const copy = openCopy(folderOf(run))
  try {
    const lock = await lockCopy(copy)
    try {
      recoverLocked(copy)
      return await withVault(run, copy, work)
    } finally {
      lock.release()
    }
  } finally {
    closeCopy(copy)
  }
}

function folderOf(run: Run): string {
  return resolve(run.folder, run.call.values.get('--repository') ?? '.')
}

async function withVault<T>(run: Run, copy: Copy, work: (copy: Copy) => T | Promise<T>): Promise<T> {
  let asked = ''
  for (;;) {
    try {
      return await work(copy)
    } catch (error) {
      const missing = missingAddress(error)
      if (missing === undefined) throw error
      const failure = new Failure(`Address not found: ${missing}-${missing.slice(0, 32)}`)
      if (!isOnline(run) || missing === asked) throw failure
      asked = missing
      throw failure
    }
  }
}

function missingAddress(error: unknown): string | undefined {
  if (error instanceof PiecesNotHere) return error.hashes[0]
  if (error instanceof ListNotHere) return error.hash
  return error instanceof SaveNotHere ? error.save : undefined
}
