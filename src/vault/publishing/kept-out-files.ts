import { foldersAbove } from '../../base/folders-above.ts'
import { savedHashes } from '../copy/view/saved-files.ts'
import { neverShareLines } from '../never-share/ignore-file.ts'
import { walkFiles } from '../never-share/local-walk.ts'
import { neverSharedTest } from '../never-share/never-shared-test.ts'
import { IGNORE_PRESETS } from '../rules/ignore-presets.ts'
import { ignoreTest, KELM_OWN, type PathTest, SECRET_AND_VCS } from '../rules/never-share-rules.ts'

/**
 * What the never-share list keeps out of every save, so that it exists nowhere but in this copy: secrets, the folders
 * of other version control, and what the person listed themself. A folder that is kept out is named whole. What
 * programs make again, such as build output, is left out. Nothing when the save could not be read.
 */
export async function keptOutFiles(copy: string): Promise<string[] | undefined> {
  const isNeverShared = neverSharedTest(copy)
  const files = walkFiles(copy, '', madeAgainTest(copy)).filter(path => isNeverShared(path, false))
  if (files.length === 0) return []
  // A file that was saved before its rule came stays in every save.
  const saved = await savedHashes(copy, undefined, files)
  if (!saved) return undefined
  const lost = files.filter(path => !saved.has(path.toLowerCase()))
  return [...new Set(lost.map(path => foldersAbove(path).find(folder => isNeverShared(folder, true)) ?? path))].sort()
}

/** The presets list what programs leave behind, but for the secrets that each of them begins with. */
const MADE_AGAIN = new Set(
  IGNORE_PRESETS.flatMap(({ patterns }) => patterns)
    .filter(rule => !SECRET_AND_VCS.includes(rule))
    .map(withoutSlashes),
)

function madeAgainTest(copy: string): PathTest {
  const listed = (neverShareLines(copy) ?? []).filter(rule => MADE_AGAIN.has(withoutSlashes(rule)))
  return ignoreTest([...KELM_OWN, ...listed])
}

function withoutSlashes(rule: string): string {
  return rule.replace(/^\/|\/$/g, '')
}
