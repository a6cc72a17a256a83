import { join } from 'node:path'
import { entriesOf } from '../../base/files-and-folders.ts'
import { readableText } from '../../base/readable-text.ts'
import { rulesOfText } from '../rules/never-share-rules.ts'
import { VERSIONS_DIR } from '../rules/own-folders.ts'
import { DOT_IGNORE, neverShareLines } from './never-share-list.ts'
import { rulesLastSeen } from './rules-last-seen.ts'
import { rulesToComeBack } from './rules-to-come-back.ts'

/** The rules that hold although the list here lacks them. */
export function rulesBesideList(root: string): string[] {
  return [...new Set([...rulesToComeBack(root), ...rulesOfOtherVersions(root)])]
}

/**
 * While the list is in two versions, what either keeps out stays out. The one that everybody has lies nowhere while a person's
 * own is shown in its place: its rules were seen here before.
 */
function rulesOfOtherVersions(root: string): string[] {
  const versions = entriesOf(join(root, VERSIONS_DIR)).filter(({ name }) => name.startsWith(`${DOT_IGNORE}~`))
  if (versions.length === 0) return []
  const aside = versions.flatMap(({ name }) => rulesOfText(readableText(join(root, VERSIONS_DIR, name)) ?? ''))
  const here = new Set(neverShareLines(root))
  return [...(rulesLastSeen(root)?.read() ?? []), ...aside].filter(rule => !rule.startsWith('!') && !here.has(rule))
}
