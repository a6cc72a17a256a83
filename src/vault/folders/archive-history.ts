import { mkdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { freeName } from '../../base/files-and-folders.ts'
import { movePartials } from '../downloads/partial-downloads.ts'
import { DOT, vaultDir } from '../engine/vault-paths.ts'
import { dropMovedLocks } from '../turns/holding-copy.ts'
import { moveOut } from './whole-folders.ts'

/** Moves a copy's history out of its folder, where another one may begin. */
export async function archiveHistory(root: string): Promise<void> {
  const place = placeInArchive(root)
  await moveHistory(join(root, DOT), place)
  dropMovedLocks(place)
}

export function placeInArchive(root: string): string {
  const archives = join(vaultDir(), 'archive')
  mkdirSync(archives, { recursive: true })
  const time = new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19)
  const place = join(archives, freeName(archives, `${basename(root)}-${time}`))
  mkdirSync(place)
  return join(place, DOT)
}

/** What was set aside in the copy lies in there, too. */
export async function moveHistory(from: string, to: string): Promise<void> {
  await moveOut(from, to)
  movePartials(from, to)
}
