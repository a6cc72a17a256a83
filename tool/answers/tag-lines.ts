/*
 * Puts plain tags and parented groups into one line, each tag and parent by way of `shown`.
 */
import { localTime } from '../../src/base/local-time.ts'
import type { ParentedTags } from '../../src/vault/tags/tag-records.ts'
import { shown } from './answer.ts'

/** The words of something tagged: "draft, status:done; ai / claude-code: reviewed (until 31 Jan 2027)". */
export function tagWords({ tags, parented = [] }: { tags: string[]; parented?: ParentedTags[] }): string {
  const groups = parented.map(({ parents, tags, expires }) => {
    const until = expires === undefined ? '' : ` (until ${localTime(expires)})`
    const filed = parents.length > 0 ? `${parents.map(shown).join(' / ')}: ` : ''
    return `${filed}${tags.map(shown).join(', ')}${until}`
  })
  // Without plain tags their part is left out, so the line doesn't begin with `; `; without groups
  // either, it is empty.
  return [...(tags.length > 0 ? [tags.map(shown).join(', ')] : []), ...groups].join('; ')
}
