import { type Mark, number, options, record, text, textIfText, texts, whole } from './marks.ts'
import { changes, looks, person, push } from './table.ts'

/** Bytes in each form that pages have for them; anything else is none. */
const bytes: Mark<Uint8Array | null> = sent => {
  if (sent instanceof ArrayBuffer) return new Uint8Array(sent)
  return sent instanceof Uint8Array ? sent : null
}

/** What the page keeps of a capture. The library takes the fields that it knows. */
const captureFields: Mark<Record<string, unknown>> = sent => {
  const given = record(sent)
  return 'thumbnail' in given ? { ...given, thumbnail: bytes(given.thumbnail) } : given
}

/** Without a time, the page begins with the newest. */
const before: Mark<number> = sent => (sent == null ? Number.MAX_SAFE_INTEGER : Number(sent))

/** What the page can ask about the library of captures. */
export const captureLibraryChannels = {
  capturesPaginate: looks('vault:captures:paginate', [
    options({ type: textIfText, cursor: before, limit: whole(1, 10_000, 50) }),
  ]),
  capturesGet: looks('vault:captures:get', [text]),
  capturesInsert: changes('vault:captures:insert', [captureFields]),
  capturesUpdate: changes('vault:captures:update', [text, captureFields]),
  capturesDelete: changes('vault:captures:delete', [text]),
  capturesBulkDelete: changes('vault:captures:bulk-delete', [texts]),
  capturesTogglePin: changes('vault:captures:toggle-pin', [text]),
  capturesDateMarkers: looks('vault:captures:date-markers', [number, number]),
  blobsPut: changes('vault:blobs:put', [text, bytes]),
  blobsGet: looks('vault:blobs:get', [text]),
  blobsDelete: changes('vault:blobs:delete', [text]),
  /** What was deleted within a week, or had to go. */
  countDeleted: looks('vault:captures:count-deleted', []),
  bringBackDeleted: changes('vault:captures:bring-back-deleted', []),
  stats: looks('vault:stats', []),
  runEviction: changes('vault:run-eviction', []),
  lock: changes('vault:lock', []),
  unlock: changes('vault:unlock', []),
  revealFolder: looks('vault:reveal-folder', []),
  exportImages: changes('vault:export-images', []),
  importImages: changes('vault:import-images', [person]),
  onEviction: push('vault:eviction'),
  onOverCap: push('vault:over-cap'),
}
