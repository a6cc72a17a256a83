import { type Mark, number, options, record, text, textIfText, texts, whole } from './marks.ts'
import { person, push, request } from './table.ts'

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
  capturesPaginate: request('vault:captures:paginate', [
    options({ type: textIfText, cursor: before, limit: whole(1, 10_000, 50) }),
  ]),
  capturesGet: request('vault:captures:get', [text]),
  capturesInsert: request('vault:captures:insert', [captureFields]),
  capturesUpdate: request('vault:captures:update', [text, captureFields]),
  capturesDelete: request('vault:captures:delete', [text]),
  capturesBulkDelete: request('vault:captures:bulk-delete', [texts]),
  capturesTogglePin: request('vault:captures:toggle-pin', [text]),
  capturesDateMarkers: request('vault:captures:date-markers', [number, number]),
  blobsPut: request('vault:blobs:put', [text, bytes]),
  blobsGet: request('vault:blobs:get', [text]),
  blobsDelete: request('vault:blobs:delete', [text]),
  stats: request('vault:stats', []),
  runEviction: request('vault:run-eviction', []),
  lock: request('vault:lock', []),
  unlock: request('vault:unlock', []),
  revealFolder: request('vault:reveal-folder', []),
  exportImages: request('vault:export-images', []),
  importImages: request('vault:import-images', [person]),
  onEviction: push('vault:eviction'),
  onOverCap: push('vault:over-cap'),
}
