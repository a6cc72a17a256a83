import { type FileEntry, fileAt, filesBelow, folderAt } from '../../store/file-lists.ts'
import { openClashes } from '../clashes.ts'
import { contentRules, inView } from '../content-rules.ts'
import type { Copy } from '../copy.ts'
import { replaceFiles } from '../disk/replace-files.ts'
import type { Replacement } from '../disk/write-files.ts'
import { findSave } from '../find-save.ts'
import { fillLink } from '../links.ts'
import { isLost, notOnVault } from '../missing-pieces.ts'
import { projectPath } from '../named-paths.ts'
import { Failure } from '../output/failure.ts'
import { restoring } from '../plan-move.ts'
import { linksNow, workingFiles } from '../position.ts'
import type { Run } from '../run.ts'
import { stagedRows, unstageFile } from '../staged.ts'
import { withVault } from '../vault/vault.ts'
import { changing, inCopy } from '../with-copy.ts'

/** Writes a file or a folder as a save has it, the working one unless another is named. The position stays. */
export async function reset(run: Run): Promise<void> {
  await inCopy(run, async copy => {
    const path = projectPath(copy, run.call.words[0] ?? '', false)
    if (path === '') throw new Failure('reset needs a path')
    const link = linksNow(copy).find(one => one.path === path)
    if (!link) {
      await changing(run, copy, () => resetPath(run, copy, path))
      return
    }
    const filled = await withVault(run, copy, vault => fillLink(run, copy, vault, link, { afresh: true }))
    if (!filled) throw new Failure(`${path} is locked: no access to its project`)
  })
}

function resetPath(run: Run, copy: Copy, path: string): void {
  const revision = run.call.values.get('--revision')
  const files = revision === undefined ? workingFiles(copy) : findSave(copy, revision).files
  const rules = contentRules(copy)
  const replacements: Replacement[] = []
  for (const [one, file] of filesAt(copy, files, path)) {
    // A file that is asked for by name is written wherever it lies; a folder only as far as the view goes.
    if (one === path || inView(rules, one)) replacements.push(...restoring(copy, one, file))
  }
  if (!fileAt(copy.store, files, path) && !folderAt(copy.store, files, path)) {
    // The side that deleted a clashing file is chosen by deleting it here.
    if (!openClashes(copy.store).some(clash => clash.path === path)) throw new Failure(`that save has no ${path}`)
    replacements.push(...restoring(copy, path, undefined))
  }
  const lost = replacements.find(({ hash }) => isLost(copy, hash))
  if (lost) throw new Failure(notOnVault(lost.path))
  replaceFiles(copy, replacements, () => {
    for (const { path: staged } of stagedRows(copy, path)) unstageFile(copy, staged)
  })
}

function* filesAt(copy: Copy, files: string, path: string): Generator<[string, FileEntry]> {
  const file = fileAt(copy.store, files, path)
  if (file) yield [path, file]
  const folder = folderAt(copy.store, files, path)
  if (folder) yield* filesBelow(copy.store, folder.list, `${path}/`)
}
