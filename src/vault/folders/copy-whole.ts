import { lstatSync, rmSync } from 'node:fs'
import { cp, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { flushToDisk } from '../../base/flush-to-disk.ts'
import { removeWhole } from '../../base/remove-whole.ts'

const COPYING = { recursive: true, preserveTimestamps: true, verbatimSymlinks: true }

/** As `copyWhole`, for a caller that deletes the original next: a power cut may not take the copy then. */
export async function copyForGood(from: string, target: string): Promise<void> {
  await copyWhole(from, target)
  const below = lstatSync(target).isDirectory() ? await readdir(target, { recursive: true, withFileTypes: true }) : []
  const inside = below.filter(entry => entry.isFile() || entry.isDirectory())
  await flushToDisk([target, ...inside.map(({ parentPath, name }) => join(parentPath, name))])
}

/**
 * Copies a file or folder to where nothing is yet; nothing stays of a copy that failed, or that the process was stopped
 * in. Two names that are one on the other drive end it, as only one of the texts would arrive.
 */
export async function copyWhole(from: string, target: string): Promise<void> {
  const startedAt = Date.now()
  const drop = () => rmSync(target, { recursive: true, force: true, maxRetries: 5 })
  process.once('exit', drop)
  try {
    await cp(from, target, { ...COPYING, force: false, errorOnExist: true }).catch(tellNamesakes)
    // The original is often deleted next: what was written there while its copy was made comes along.
    await cp(from, target, { ...COPYING, filter: path => isFolderOrNew(path, startedAt) })
  } catch (error) {
    await removeWhole(target).catch(() => {})
    throw error
  } finally {
    process.off('exit', drop)
  }
}

function tellNamesakes(error: NodeJS.ErrnoException): never {
  if (error.code !== 'ERR_FS_CP_EEXIST') throw error
  throw new Error(`that drive can't hold ${error.path} beside a file whose name is the same there: rename one first`)
}

function isFolderOrNew(path: string, since: number): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false })
  return found !== undefined && (found.isDirectory() || found.ctimeMs >= since)
}
