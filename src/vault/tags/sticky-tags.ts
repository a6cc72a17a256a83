import { existsSync, rmSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { withFileLock } from '../../base/file-lock.ts'
import { isHash } from '../../base/ids.ts'
import { readJsonOr, writeJsonAtomic } from '../../base/json-file.ts'
import type { Refused } from '../../base/refused.ts'
import type { EngineRun } from '../engine/engine-run.ts'
import type { KelmResult } from '../engine/kelm-result.ts'
import { commitRun } from '../engine/output/commit-output.ts'
import { DOT } from '../engine/vault-paths.ts'
import { readPosition } from '../history/position.ts'
import { tagsRoot } from '../projects/hosted-project.ts'
import { normalTag, tagList } from '../rules/tag-word.ts'
import { missingSaves, setTags } from './put-tags.ts'
import { tagIO } from './tag-link.ts'
import type { TagIO } from './tag-records.ts'

const STICKY_FILE = 'velloran-sticky-tags.json'
const PENDING_SAVE_TAGS = 'velloran-save-tags-pending.json'
const MOST_PENDING = 1000

export type StickyTag = { word: string; parents: string[] }
type Pending = { save: string; tags: StickyTag[]; branch?: string }

/** The words that every new save of this copy gets: reads them, sets them, or turns them off. */
export function projectStickyTags(
  folder: string,
  change?: 'off' | { words: string[]; parents?: string[] },
): { ok: true; sticky: StickyTag[] } | Refused {
  const project = tagsRoot(folder)
  if (!project.ok) return project
  const file = join(project.root, DOT, STICKY_FILE)
  if (change === 'off') rmSync(file, { force: true })
  else if (change) {
    const parents = tagList(change.parents).sort()
    const tags = change.words
      .map(normalTag)
      .filter(word => word !== '')
      .map(word => ({ word, parents }))
    writeJsonAtomic(file, { v: 1, tags })
  }
  return { ok: true, sticky: stickyAt(project.root) }
}

function stickyAt(root: string): StickyTag[] {
  const { tags } = readJsonOr<{ tags?: StickyTag[] }>(join(root, DOT, STICKY_FILE), {})
  return Array.isArray(tags) ? tags : []
}

/** Notes the sticky words for the save that an engine run made here, whatever it was for. */
export async function stickyTagsAfterSave({ verb, root }: EngineRun, result: KelmResult): Promise<void> {
  const tags = stickyAt(root)
  if (tags.length === 0) return
  const position = await readPosition(root)
  // A merge that made none may have moved the copy to somebody else's.
  const made = commitRun(result).save?.signature ?? (verb === 'commit' ? position?.tip : undefined)
  const save = made?.toLowerCase() ?? ''
  if (!isHash(save)) return
  const branch = position?.branchId?.toLowerCase()
  changePending(root, pending => [...pending, { save, tags, ...(branch && { branch }) }].slice(-MOST_PENDING))
}

/** Whether words wait for saves that the vault did not have yet. */
export function saveTagsWait(root: string): boolean {
  return existsSync(join(resolve(root), DOT, PENDING_SAVE_TAGS))
}

/**
 * Sends the words that wait for their saves. Where the vault has a save of this branch only under the save that was
 * pushed, `after`, they go onto that one.
 */
export async function drainSaveTags(
  folder: string,
  after?: { branch: string; save: string },
): Promise<{ sent: number; left: number }> {
  const root = resolve(folder)
  const pending = pendingAt(root)
  if (pending.length === 0) return { sent: 0, left: 0 }
  const project = tagsRoot(folder)
  if (!project.ok) return { sent: 0, left: pending.length }
  const io = tagIO(project.root, project.id)
  const done = await tagged(io, pending)
  const save = after?.save.toLowerCase() ?? ''
  if (after && isHash(save)) {
    const replaced = pending.filter(
      entry => !done.has(entry.save) && entry.save !== save && entry.branch === after.branch.toLowerCase(),
    )
    const landed = await tagged(
      io,
      replaced.map(entry => ({ ...entry, save })),
    )
    if (landed.has(save)) for (const entry of replaced) done.add(entry.save)
  }
  // Saves that were made meanwhile wait for the next push.
  changePending(root, now => now.filter(entry => !done.has(entry.save)))
  return { sent: done.size, left: pending.length - done.size }
}

/** Tags saves, those with the same words in one call; answers the saves that got all of theirs. */
async function tagged(io: TagIO, entries: Pending[]): Promise<Set<string>> {
  const groups = new Map<string, { words: string[]; parents: string[]; saves: Set<string> }>()
  for (const { save, tags } of entries) {
    for (const [filed, { parents, words }] of byParents(tags)) {
      const key = JSON.stringify([filed, words])
      const group = groups.get(key) ?? { words, parents, saves: new Set() }
      groups.set(key, group)
      group.saves.add(save)
    }
  }
  const done = new Set(entries.map(({ save }) => save))
  for (const { words, parents, saves } of groups.values()) {
    const answer = await setTags(io, [], words, [], null, { parents, saves: [...saves] }).catch(() => null)
    const landed = answer?.ok && !answer.queued
    for (const save of landed ? missingSaves(answer.missing) : saves) done.delete(save)
  }
  return done
}

function byParents(tags: StickyTag[]): Map<string, { parents: string[]; words: string[] }> {
  const lists = new Map<string, { parents: string[]; words: string[] }>()
  for (const { word, parents } of tags) {
    const key = parents.join(',')
    const words = new Set([...(lists.get(key)?.words ?? []), word])
    lists.set(key, { parents, words: [...words].sort() })
  }
  return lists
}

function pendingAt(root: string): Pending[] {
  const { saves } = readJsonOr<{ saves?: Pending[] }>(join(root, DOT, PENDING_SAVE_TAGS), {})
  return Array.isArray(saves) ? saves : []
}

function changePending(root: string, change: (pending: Pending[]) => Pending[]): void {
  const file = join(root, DOT, PENDING_SAVE_TAGS)
  withFileLock(file, () => {
    const before = pendingAt(root)
    const saves = change(before)
    if (saves.length > 0) writeJsonAtomic(file, { v: 1, saves })
    else if (existsSync(file)) rmSync(file, { force: true })
  })
}
