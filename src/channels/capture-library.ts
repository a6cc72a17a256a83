import { asGiven, list, number, options } from './marks.ts'
import { person, push, request } from './table.ts'

/** What the page can ask about the library of captures. */
export const captureLibraryChannels = {
  capturesPaginate: request('vault:captures:paginate', [options({ type: asGiven, cursor: asGiven, limit: asGiven })]),
  capturesGet: request('vault:captures:get', [asGiven]),
  capturesInsert: request('vault:captures:insert', [asGiven]),
  capturesUpdate: request('vault:captures:update', [asGiven, asGiven]),
  capturesDelete: request('vault:captures:delete', [asGiven]),
  capturesBulkDelete: request('vault:captures:bulk-delete', [list]),
  capturesTogglePin: request('vault:captures:toggle-pin', [asGiven]),
  capturesDateMarkers: request('vault:captures:date-markers', [number, number]),
  blobsPut: request('vault:blobs:put', [asGiven, asGiven]),
  blobsGet: request('vault:blobs:get', [asGiven]),
  blobsDelete: request('vault:blobs:delete', [asGiven]),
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
