import { sep } from 'node:path'
import { kelmStream } from '../../engine/kelm.ts'
import { kelmRows } from '../../engine/output/output-lines.ts'
import { isListable, withPathList } from '../../engine/path-args.ts'
import { pathInProject } from '../../rules/path-in-project.ts'
import { hereElseOnVault } from '../here-else-on-vault.ts'

type SavedFile = { bytes: Buffer; executable: boolean }

/**
 * What a save holds of many files, read in one run. It answers those that are small and there: any other is asked for by
 * itself, which also tells why it is not to be had.
 */
export async function readManyFiles(
  root: string,
  save: string,
  paths: readonly string[],
): Promise<Map<string, SavedFile>> {
  const files = new Map<string, SavedFile>()
  const onLine = (line: string) => {
    for (const { path, executable, content } of kelmRows(line, 'fileContent')) {
      const bytes = Buffer.from(String(content), 'base64')
      files.set(pathInProject(String(path), sep), { bytes, executable: executable === true })
    }
  }
  const listed = paths.filter(isListable)
  if (listed.length === 0) return files
  await withPathList(listed, list => {
    const args = ['--json', 'file', 'read', '--revision', save, '--targets', list]
    return hereElseOnVault(root, offline => kelmStream(root, args, { offline, onLine, viaResident: true }))
  })
  return files
}
