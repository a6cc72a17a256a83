import { createHash } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { dirname, join, sep } from 'node:path'
import { fileSha256, sameBytes } from '../../../../base/file-sha256.ts'
import { lstatAt } from '../../../../base/files-and-folders.ts'
import { isMergeableText } from '../../../../base/mergeable-text.ts'
import { readableText } from '../../../../base/readable-text.ts'
import { replaceFile } from '../../../../base/replace-file.ts'
import { savedPlace } from '../../../../base/stored-path.ts'
import { readPositionNow } from '../../../history/position.ts'
import { keepUnshared } from '../../../never-share/still-unshared.ts'
import { applyBlocks, blocksOf } from '../../../rules/change-blocks.ts'
import { underSaveLock } from '../../../turns/holding-copy.ts'
import { keepTextBefore } from '../../clashes/beside/kept-copies.ts'
import { fileStamp, moveInto, replaceUnedited, writeUnedited } from '../../files/put-in-place.ts'
import { restoreRewound } from './rewound-files.ts'
import { savedAndWorking } from './stage-blocks.ts'
import type { PickedPart } from './staging-list.ts'

/**
 * A file staged in part is saved by writing only its chosen changes into the working file for the length of the save.
 * Until it is put back, its whole text lies in this folder, beside the digest of the partial text.
 */
const BACKUPS = '.quarn/velloran-partial'
const DIGEST = '.partial-sha256'
/** What a killed process left of a digest is no text of a file. */
const BEING_WRITTEN = /\.partial-sha256\.\d+\.tmp$/
/** In place of the digest: nothing is there for as long as the save lasts. */
const AWAY = 'away'

/** The folders whose files this process has written in part at the moment. */
const inPart = new Set<string>()

/** Writes files in part, or none of them. */
export async function writeInPart(
  root: string,
  parts: readonly (readonly [rel: string, part: PickedPart])[],
): Promise<{ ok: true } | { ok: false; error: string }> {
  if (parts.length === 0) return { ok: true }
  const save = (await readPositionNow(root).catch(() => null))?.revision ?? ''
  inPart.add(root)
  for (const [rel, part] of parts) {
    const error = await writeOneInPart(root, rel, part, save).catch(
      (failure: Error) => `${rel} could not be saved in part: ${failure.message}`,
    )
    if (error === undefined) continue
    putBackWhole(root)
    return { ok: false, error }
  }
  return { ok: true }
}

/** How the refusal ends where staged blocks are no longer what they were. */
export const STAGE_AGAIN = 'list its blocks and stage them again'

async function writeOneInPart(
  root: string,
  rel: string,
  { revision, ids }: PickedPart,
  save: string,
): Promise<string | undefined> {
  if (revision !== '' && save !== '' && revision !== save)
    return `${rel} was staged in part against a version this folder has moved on from: ${STAGE_AGAIN}`
  const file = savedPlace(root, rel, 'a file saved in part')
  const texts = await savedAndWorking(root, rel, 'M', save)
  if (!texts.ok) return texts.error
  const { saved, working } = texts
  const isText = isMergeableText(saved) && isMergeableText(working)
  const blocks = isText ? (await blocksOf(saved.toString(), working.toString()))?.blocks : undefined
  const partial = blocks && (await applyBlocks(saved.toString(), working.toString(), ids))
  const missing = ids.filter(id => !blocks?.some(block => block.id === id))
  if (missing.length > 0 || partial === undefined)
    return `${rel}: its staged block${missing.length > 1 ? 's' : ''} ${missing.join(', ')} changed since staged: ${STAGE_AGAIN}`

  const backup = backupOf(root, rel)
  mkdirSync(dirname(backup), { recursive: true })
  if (existsSync(backup))
    return `${rel}: its text from an earlier save in part still waits at ${backup}: look at it first`
  replaceFile(backup + DIGEST, createHash('sha256').update(partial).digest('hex'), { flush: false })
  writeUnedited(root, backup, working, 'none')
  chmodSync(backup, statSync(file).mode)
  const seen = fileStamp(file)
  if (sameBytes(backup, file) && writeUnedited(root, file, partial, seen)) return undefined
  dropBackup(backup)
  return `${rel} was edited just now: save again`
}

/** Takes files away for the length of a save, which so leaves them out of the project, while they stay on this disk. */
export function takeAway(root: string, paths: readonly string[] = []): void {
  if (paths.length > 0) inPart.add(root)
  try {
    for (const rel of paths) {
      const file = savedPlace(root, rel, 'a file that is shared no more')
      const backup = backupOf(root, rel)
      mkdirSync(dirname(backup), { recursive: true })
      replaceFile(backup + DIGEST, AWAY, { flush: false })
      moveInto(file, backup, false)
    }
  } catch (error) {
    putBackWhole(root)
    throw error
  }
}

function dropBackup(backup: string): void {
  rmSync(backup, { force: true })
  rmSync(backup + DIGEST, { force: true })
}

/** Puts the working files back that this process wrote in part. */
export function putBackWhole(root: string): void {
  if (inPart.delete(root)) putBackAll(root, 'ran')
}

type PutBack = { restored: string[]; kept: string[] }

/** Puts back the working files that a save in part left behind when it was cut short. */
export async function restorePartialBackups(root: string): Promise<PutBack> {
  const nothing = { restored: [], kept: [] }
  if (inPart.has(root) || !lstatAt(join(root, BACKUPS))?.isDirectory()) return nothing
  // A save that was also moving the copy on had put the partial texts aside.
  await restoreRewound(root)
  // A process that is in the middle of such a save holds the save lock, and puts the files back itself.
  const putBack = async () => (inPart.has(root) ? nothing : putBackAll(root, 'was cut short'))
  const answer = await underSaveLock(root, putBack, 0)
  return typeof answer === 'string' ? nothing : answer
}

/** Long names are cut into folders, since a name on disk holds 255 bytes. "+" is no part of an encoded path. */
const CUT = '+'

function backupOf(root: string, rel: string): string {
  return savedPlace(root, `${BACKUPS}/${(encodeURIComponent(rel).match(/.{1,200}/g) ?? []).join(`${CUT}/`)}`)
}

/** Whether a file holds only a part of its changes while they are saved. */
export function isSavedInPart(root: string, rel: string): boolean {
  return inPart.has(root) && existsSync(backupOf(root, rel))
}

function pathOfBackup(name: string): string {
  return decodeURIComponent(name.replaceAll(CUT + sep, ''))
}

/** Nothing where the folder can't be read: it may hold texts that are nowhere else. */
function backupsIn(root: string): string[] | undefined {
  try {
    const names = readdirSync(join(root, BACKUPS), { recursive: true }) as string[]
    return names.filter(name => !BEING_WRITTEN.test(name) && !name.endsWith(DIGEST) && isBackup(root, name))
  } catch {
    return undefined
  }
}

/** In a folder that somebody sent, a link here could lead to a person's other files, which would be moved into the project. */
function isBackup(root: string, name: string): boolean {
  try {
    return lstatAt(savedPlace(root, `${BACKUPS}/${name}`))?.isFile() === true
  } catch {
    return false
  }
}

function putBackAll(root: string, saveEnded: string): PutBack {
  const backups = backupsIn(root)
  // A digest may be left whose text was not there yet.
  if (backups?.length === 0) rmSync(savedPlace(root, BACKUPS), { recursive: true, force: true })
  const restored: string[] = []
  const kept: string[] = []
  for (const name of backups ?? []) {
    let rel = name
    const backup = join(root, BACKUPS, name)
    try {
      rel = pathOfBackup(name)
      const list = putBackOne(root, rel, backup, saveEnded) ? restored : kept
      list.push(rel)
    } catch (error) {
      console.error(`[partial] ${rel} not put back yet (kept at ${backup}): ${(error as Error).message}`)
    }
  }
  return { restored, kept }
}

/** An edit made since the partial text was written stays, with the text from before beside it. */
function putBackOne(root: string, rel: string, backup: string, saveEnded: string): boolean {
  const file = savedPlace(root, rel, 'a file saved in part')
  const seen = fileStamp(file)
  const digest = readableText(backup + DIGEST)
  const isPartial = digest === AWAY ? !lstatAt(file) : digest !== undefined && fileSha256(file) === digest
  const isBack = (isPartial && replaceUnedited(root, backup, file, seen)) || sameBytes(backup, file)
  const beside = isBack ? undefined : keepTextBefore(root, backup, rel, 'partial-save')
  // It was taken out of what is shared by its own name alone.
  if (beside && digest === AWAY) keepUnshared(root, [beside])
  dropBackup(backup)
  if (beside)
    console.error(
      `[partial] ${rel} changed since a save of part of it ${saveEnded}: left as it is, the text from before kept beside it (${beside})`,
    )
  return !beside
}
