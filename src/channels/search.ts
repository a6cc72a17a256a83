import {
  asGiven,
  filledText,
  flagIfGiven,
  list,
  type Mark,
  numberIfNumber,
  options,
  textIfText,
  textOrEmpty,
  textsIfList,
} from './marks.ts'
import { person, push, reply, request } from './table.ts'

/** Seconds since 1970, an age like "7d", or a date. */
const timeBound: Mark<number | string | undefined> = sent => numberIfNumber(sent) ?? filledText(sent)
/** A text that is no text is no name. */
const onlyTexts: Mark<string[]> = sent => list(sent).filter(one => typeof one === 'string')
const scope: Mark<string | string[] | undefined> = sent => textsIfList(sent) ?? filledText(sent)

/** Further wishes of a search; they go before the arguments of the same name. */
const filters = options({
  query: textIfText,
  type: filledText,
  limit: numberIfNumber,
  foldersOnly: flagIfGiven,
  scope,
  excludeScope: scope,
  anyOf: textsIfList,
  minSize: numberIfNumber,
  maxSize: numberIfNumber,
  modifiedAfter: timeBound,
  modifiedBefore: timeBound,
  createdAfter: timeBound,
  createdBefore: timeBound,
  excludeHidden: flagIfGiven,
  excludeSystem: flagIfGiven,
  sortBy: filledText,
  extensions: textsIfList,
})

const contentOptions = options({
  limit: numberIfNumber,
  glob: filledText,
  context: numberIfNumber,
  caseSensitive: flagIfGiven,
  includeContent: flagIfGiven,
  word: flagIfGiven,
  regex: flagIfGiven,
  multiline: flagIfGiven,
  fileLimit: numberIfNumber,
  docFilter: filledText,
  scope: textsIfList,
  excludeScope: textsIfList,
  anyOf: textsIfList,
})

/** What the page can ask about finding files. */
export const searchChannels = {
  repairSearchEngine: request('vornide:repair', []),
  resetSearchEngine: request('vornide:reset', []),
  applyScope: request('velloran:apply-scope', [asGiven]),
  getVornideStatus: request('velloran:get-vornide-status', []),
  quickSearch: request('velloran:quick-search', [
    textOrEmpty,
    filledText,
    numberIfNumber,
    flagIfGiven,
    scope,
    scope,
    filters,
  ]),
  benchAccess: request('velloran:bench-access', []),
  findInFiles: request('velloran:find-in-files', [person, textOrEmpty, contentOptions]),
  getHobnarlStatus: request('velloran:hobnarl-status', []),
  buildHobnarlIndex: request('velloran:hobnarl-build', []),
  typeCensus: request('velloran:type-census', []),
  typeCensusUnder: request('velloran:type-census-under', [filledText, onlyTexts]),
  getContentState: request('velloran:content-state', []),
  installContentIndex: request('velloran:content-install', []),
  removeContentIndex: request('velloran:content-remove', []),
  searchAccess: request('velloran:search-access', []),
  searchAccessFullDisk: request('velloran:search-access-full-disk', []),
  searchAccessFolders: request('velloran:search-access-folders', [person]),
  searchAccessDecline: request('velloran:search-access-decline', []),
  onVornideStatus: push('velloran:vornide-status'),
  onHobnarlStatus: push('velloran:hobnarl-status'),
  onHobnarlPartial: reply<[{ query: string; queryTimeMs: number; results: unknown[] }]>('velloran:hobnarl-partial'),
}
