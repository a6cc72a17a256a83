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
import { changes, looks, person, push, reply } from './table.ts'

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
  repairSearchEngine: changes('vornide:repair', []),
  resetSearchEngine: changes('vornide:reset', []),
  applyScope: changes('velloran:apply-scope', [asGiven]),
  getVornideStatus: looks('velloran:get-vornide-status', []),
  quickSearch: looks('velloran:quick-search', [
    textOrEmpty,
    filledText,
    numberIfNumber,
    flagIfGiven,
    scope,
    scope,
    filters,
  ]),
  benchAccess: looks('velloran:bench-access', []),
  findInFiles: looks('velloran:find-in-files', [person, textOrEmpty, contentOptions]),
  getHobnarlStatus: looks('velloran:hobnarl-status', []),
  buildHobnarlIndex: changes('velloran:hobnarl-build', []),
  typeCensus: looks('velloran:type-census', []),
  typeCensusUnder: looks('velloran:type-census-under', [filledText, onlyTexts]),
  getContentState: looks('velloran:content-state', []),
  installContentIndex: changes('velloran:content-install', []),
  removeContentIndex: changes('velloran:content-remove', []),
  searchAccess: looks('velloran:search-access', []),
  searchAccessFullDisk: changes('velloran:search-access-full-disk', []),
  searchAccessFolders: changes('velloran:search-access-folders', [person]),
  searchAccessDecline: changes('velloran:search-access-decline', []),
  onVornideStatus: push('velloran:vornide-status'),
  onHobnarlStatus: push('velloran:hobnarl-status'),
  onHobnarlPartial: reply<[{ query: string; queryTimeMs: number; results: unknown[] }]>('velloran:hobnarl-partial'),
}
