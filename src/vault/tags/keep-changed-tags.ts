import { applyChanges, colourKey } from './tag-changes.ts'
import { changeCopy, emptyCopy } from './tag-copy.ts'
import type { TagAnswer, TagCall, TagChanges, TagCopy, TagItem } from './tag-records.ts'

/** Puts what a call changed among the kept tags. */
export function keepChangedTags(root: string, call: TagCall, answer: TagAnswer & { ok: true }): void {
  changeCopy(root, copy => withAnswer(copy ?? emptyCopy(), call, answer))
}

function withAnswer(copy: TagCopy, call: TagCall, { items, version = 0 }: TagAnswer & { ok: true }): TagCopy {
  const placed = items.flatMap(({ kind, id, path }) => (kind === 'file' && id && path ? [[id, path] as const] : []))
  const isNews = placed.some(([id, path]) => copy.here.local[id] !== path)
  // The vault may have told of it already, and of what others changed after it.
  const isTold = version > 0 && version <= copy.version
  const changes = isTold ? [] : items.flatMap(item => changeOf(item, call))
  const { written = 0 } = copy
  return {
    ...applyChanges(copy, changes, copy.version),
    etag: null,
    // Another process took a later answer in before this one: the next read asks the vault which of them holds.
    fetchedAt: version > 0 && version < written ? 0 : copy.fetchedAt,
    ...(isNews && { here: { ...copy.here, local: { ...copy.here.local, ...Object.fromEntries(placed) } } }),
    written: Math.max(written, version),
    writtenAt: Date.now(),
  }
}

/** A thing as it is after a call, as the vault's own list of changes would tell it. */
function changeOf(item: TagItem, { colour }: TagCall): TagChanges {
  const { kind, id, path, tags, parented } = item
  if (kind === 'colour') return colour ? [[`colour/${colourKey(colour)}`, item]] : []
  const key = kind === 'folder' ? path?.toLowerCase() : id
  return key ? [[`${kind}/${key}`, tags.length > 0 || parented?.length ? item : null]] : []
}
