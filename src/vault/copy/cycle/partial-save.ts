import { createHash } from 'node:crypto'
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { insideCopy } from '../../../base/stored-path.ts'
import { readPosition } from '../../history/position.ts'
import { applyBlocks, blocksOf } from '../../rules/change-blocks.ts'
import { isMergeableText } from '../../rules/mergeable-text.ts'
import { fileSha256 } from '../record/file-sha256.ts'
import type { PickedPart } from '../saving/pick.ts'
import { savedAndWorking } from '../saving/saved-and-working.ts'
import { underSaveLock } from './save-lock.ts'

/**
 * A file staged in part is saved by writing only its chosen changes into the working file for the length of the save.
 * Until it is put back, its whole text lies in this folder, beside the digest of the partial text.
 */
const BACKUPS = '.quarn/velloran-partial'
const DIGEST = '.partial-sha256'

/** The folders whose files this process has written in part at the moment. */
const inPart = new Set<string>()

/** Writes files in part, or none of them. */
export async function writeInPart(
  root: string,
  parts: readonly (readonly [rel: string, part: PickedPart])[],
): Promise<{ ok: true } | { ok: false; error: string }> {
  if (parts.length === 0) return { ok: true }
  const save = (await readPosition(root).catch(() => null))?.revision ?? ''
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

async function writeOneInPart(
  root: string,
  rel: string,
  { revision, ids }: PickedPart,
  save: string,
): Promise<string | undefined> {
  if (revision !== '' && save !== '' && revision !== save)
    return `${rel} was staged in part against a version this folder has moved on from: list its blocks and stage them again`
  const file = insideCopy(root, rel, 'a file saved in part')
  const texts = await savedAndWorking(root, rel, 'M')
  if (!texts.ok) return texts.error
  const { saved, working } = texts
  const isText = isMergeableText(saved) && isMergeableText(working)
  const blocks = isText ? blocksOf(saved.toString(), working.toString())?.blocks : undefined
  const partial = blocks && applyBlocks(saved.toString(), working.toString(), ids)
  const missing = ids.filter(id => !blocks?.some(block => block.id === id))
  if (missing.length > 0 || partial === undefined)
    return `${rel}: its staged block${missing.length > 1 ? 's' : ''} ${missing.join(', ')} changed since staged: list its blocks and stage them again`

  const backup = join(root, BACKUPS, encodeURIComponent(rel))
  mkdirSync(join(root, BACKUPS), { recursive: true })
  // An older backup that could not be put back holds somebody's text: it is never written over.
  writeFileSync(backup, working, { flag: 'wx' })
  writeFileSync(backup + DIGEST, createHash('sha256').update(partial).digest('hex'))
  writeFileSync(file, partial)
  return undefined
}

/** Puts the working files back that this process wrote in part. */
export function putBackWhole(root: string): void {
  if (inPart.delete(root)) putBackAll(root, 'ran')
}

/** Puts back the working files that a save in part left behind when it was cut short. */
export async function restorePartialBackups(root: string): Promise<{ restored: string[]; kept: string[] }> {
  const nothing = { restored: [], kept: [] }
  if (inPart.has(root) || backupsIn(root).length === 0) return nothing
  // Another process may be in the middle of such a save: it holds the save lock.
  const answer = await underSaveLock(root, async () => (inPart.has(root) ? nothing : putBackAll(root, 'was cut short')))
  return typeof answer === 'string' ? nothing : answer
}

function backupsIn(root: string): string[] {
  try {
    return readdirSync(join(root, BACKUPS)).filter(name => !name.endsWith(DIGEST))
  } catch {
    return []
  }
}

function putBackAll(root: string, saveEnded: string): { restored: string[]; kept: string[] } {
  const restored: string[] = []
  const kept: string[] = []
  for (const name of backupsIn(root)) {
    let rel = name
    const backup = join(root, BACKUPS, name)
    try {
      rel = decodeURIComponent(name)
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
  const file = insideCopy(root, rel, 'a file saved in part')
  const digest = existsSync(backup + DIGEST) ? readFileSync(backup + DIGEST, 'utf8') : undefined
  const isPartial = digest !== undefined && fileSha256(file) === digest
  copyFileSync(backup, isPartial ? file : `${file}.before-partial-save`)
  rmSync(backup, { force: true })
  rmSync(backup + DIGEST, { force: true })
  if (!isPartial)
    console.error(
      `[partial] ${rel} changed since a save of part of it ${saveEnded}: left as it is, the text from before kept beside it (${rel}.before-partial-save)`,
    )
  return isPartial
}
