import { viewRulesOf } from '../../history/view-rules-file.ts'
import { walkFiles } from '../../never-share/local-walk.ts'
import { neverSharedTest } from '../../never-share/never-shared-test.ts'
import { compileViewLines, inViewUnder } from '../../rules/view-matcher.ts'
import { readNarrowed } from './narrowed-record.ts'
import { diskHashes, savedHashes } from './saved-files.ts'

/**
 * The files on disk that the copy's view leaves out and that no save holds as they are. The engine tells of none of
 * them, so a copy that looks saved may still be the only place where they exist. Nothing when that could not be read.
 */
export async function unsavedOutOfView(copy: string): Promise<string[] | undefined> {
  const view = viewRulesOf(copy)
  if (!view.ok) return undefined
  const rules = view.mode === 'whole' ? [] : compileViewLines(view.rules)
  if (rules.length === 0) return []
  let files = walkFiles(copy, '', neverSharedTest(copy)).filter(path => !inViewUnder(rules, path, false))
  const onDisk = await diskHashes(copy, files)
  // What a narrowing left behind is as it was in the save of that time.
  for (const save of [undefined, ...readNarrowed(copy).reverse()]) {
    if (files.length === 0) break
    const saved = await savedHashes(copy, save, files)
    if (!saved) return undefined
    files = files.filter(path => {
      const hash = onDisk.get(path.toLowerCase())
      return hash === undefined || hash !== saved.get(path.toLowerCase())
    })
  }
  return files
}
