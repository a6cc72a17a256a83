import { randomUUID } from 'node:crypto'
import { colourKey, put, putColour, sortedEntries, taggedIn } from './tag-changes.ts'
import { changeCopy, emptyCopy } from './tag-copy.ts'
import type { TagAnswer, TagCall, TagCopy, TagIO, TagItem } from './tag-records.ts'
import { batchedTagCall } from './tag-spool.ts'

export type TagCallOptions = Partial<Omit<TagCall, 'op' | 'paths' | 'add' | 'remove' | 'branch'>>

/** Writes tags: one call to the vault, whose answer is in the kept tags when this answers. */
export async function setTags(
  io: TagIO,
  paths: string[],
  add: string[],
  remove: string[],
  branch?: string | null,
  options: TagCallOptions = {},
): Promise<TagAnswer> {
  const call = tagCall(paths, add, remove, branch, options)
  const answer = await batchedTagCall(io, call)
  if (answer.ok) changeCopy(io.root, copy => withAnswer(copy ?? emptyCopy(), call, answer))
  return answer
}

function tagCall(
  paths: string[],
  add: string[],
  remove: string[],
  branch: string | null | undefined,
  options: TagCallOptions,
): TagCall {
  const { parents, anyParent, clear, set, source, expiresIn, agent, saves, colour } = options
  return {
    op: randomUUID(),
    paths,
    add,
    remove,
    ...(parents?.length && { parents, ...(source && { source }) }),
    ...(anyParent && { anyParent }),
    ...(clear && { clear }),
    ...(branch && { branch }),
    ...(set?.length && { set }),
    ...(expiresIn !== undefined && { expiresIn }),
    ...(agent && { agent }),
    ...(saves?.length && { saves }),
    ...(colour && { colour }),
  }
}

/** The kept tags with what a call changed. */
function withAnswer(copy: TagCopy, call: TagCall, answer: TagAnswer & { ok: true }): TagCopy {
  const files = new Map(copy.files.map(file => [file.id, file]))
  const folders = new Map(copy.folders.map(folder => [folder.path.toLowerCase(), folder]))
  const saves = new Map(copy.saves.map(save => [save.save, save]))
  const colours = { tag: { ...copy.colours.tag }, parent: { ...copy.colours.parent } }
  const local = { ...copy.here.local }
  for (const item of answer.items) {
    const { kind, id, path } = item
    const tagged = hasWords(item) ? taggedIn(item) : null
    if (kind === 'colour' && call.colour) putColour(colours, colourKey(call.colour), item)
    if (kind === 'save' && id) put(saves, id, tagged && { save: id, ...tagged })
    if (kind === 'folder' && path !== undefined) put(folders, path.toLowerCase(), tagged && { path, ...tagged })
    if (kind === 'file' && id && path !== undefined) {
      put(files, id, tagged && { id, path, ...tagged })
      local[id] = path
    }
  }
  return {
    ...copy,
    etag: null,
    ...sortedEntries({ files: [...files.values()], folders: [...folders.values()], saves: [...saves.values()] }),
    colours,
    here: { ...copy.here, local },
    written: Math.max(copy.written ?? 0, answer.version ?? 0),
    writtenAt: Date.now(),
  }
}

function hasWords({ tags, parented }: TagItem): boolean {
  return tags.length > 0 || !!parented?.length
}
