import { asGiven } from './marks.ts'
import { person, push, reply, request } from './table.ts'

/** What the page can ask about finding files. */
export const searchChannels = {
  repairSearchEngine: request('vornide:repair', []),
  resetSearchEngine: request('vornide:reset', []),
  applyScope: request('velloran:apply-scope', [asGiven]),
  getVornideStatus: request('velloran:get-vornide-status', []),
  quickSearch: request('velloran:quick-search', [asGiven, asGiven, asGiven, asGiven, asGiven, asGiven, asGiven]),
  benchAccess: request('velloran:bench-access', []),
  findInFiles: request('velloran:find-in-files', [asGiven, asGiven]),
  getHobnarlStatus: request('velloran:hobnarl-status', []),
  buildHobnarlIndex: request('velloran:hobnarl-build', []),
  typeCensus: request('velloran:type-census', []),
  typeCensusUnder: request('velloran:type-census-under', [asGiven, asGiven]),
  getContentState: request('velloran:content-state', []),
  installContentIndex: request('velloran:content-install', []),
  removeContentIndex: request('velloran:content-remove', []),
  searchAccess: request('velloran:search-access', []),
  searchAccessFullDisk: request('velloran:search-access-full-disk', []),
  searchAccessFolders: request('velloran:search-access-folders', [person]),
  searchAccessDecline: request('velloran:search-access-decline', []),
  onVornideStatus: push('velloran:vornide-status'),
  onHobnarlStatus: push('velloran:hobnarl-status'),
  onHobnarlPartial: reply<unknown[]>('velloran:hobnarl-partial'),
}
