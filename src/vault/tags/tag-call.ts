import { randomUUID } from 'node:crypto'
import { keepChangedTags } from './keep-changed-tags.ts'
import { batchedTagCall } from './tag-outbox.ts'
import type { TagAnswer, TagCall, TagIO } from './tag-records.ts'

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
  const isChange = add.length + remove.length + (options.set?.length ?? 0) > 0 || options.clear === true
  // Without an answer of the engine the paths have to do.
  const ids = isChange && paths.length > 0 ? await io.fileIds(paths).catch(() => undefined) : undefined
  if (ids?.size) call.ids = Object.fromEntries(ids)
  const answer = await batchedTagCall(io, call)
  if (answer.ok) keepChangedTags(io.root, call, answer)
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
