import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fittedPath } from '../../../base/fitted-name.ts'
import { lstatAt } from '../../../base/stat-at.ts'
import { isMergeableText } from '../../../base/text-of-bytes.ts'
import { diff3Merge, type MergeLabels, type MergeResult } from '../../rules/three-way-merge.ts'
import type { OtherVersion } from '../beside/superposition-record.ts'
import { readSwaps } from '../beside/swaps-record.ts'

/** The files that a three-way view lays beside a clashing file, as project paths. */
export type ThreeWayFiles = { branch: string; other: string; base: string }

export function threeWayFiles(root: string, path: string, version: OtherVersion): ThreeWayFiles {
  const { viewed = {} } = readSwaps(root).paths[path] ?? {}
  // A file of the project's own may have such a name, as where an earlier clash was settled with both versions kept.
  const beside = (word: string, number = 1): string => {
    const file = fittedPath(path, `~${word}${number === 1 ? '' : `-${number}`}`)
    return viewed[file] !== undefined || !lstatAt(join(root, file)) ? file : beside(word, number + 1)
  }
  // A maker of such a name must not fall together with the file of that meaning, here or beside a waiting merge.
  const by = ['branch', 'base', 'mine', 'theirs'].includes(version.by) ? `${version.by}-2` : version.by
  return { branch: beside('branch'), other: beside(by), base: beside('base') }
}

/** The three texts of a view merged; nothing when a side is missing or is no text, or they lie too far apart. */
export async function mergedView(
  root: string,
  files: ThreeWayFiles,
  labels: MergeLabels,
): Promise<MergeResult | undefined> {
  const ours = textAt(root, files.branch)
  const theirs = textAt(root, files.other)
  const base = existsSync(join(root, files.base)) ? textAt(root, files.base) : ''
  if (ours === null || theirs === null || base === null) return undefined
  return diff3Merge(base, ours, theirs, labels)
}

function textAt(root: string, path: string): string | null {
  const file = join(root, path)
  if (!existsSync(file)) return null
  const bytes = readFileSync(file)
  return isMergeableText(bytes) ? bytes.toString('utf8') : null
}
