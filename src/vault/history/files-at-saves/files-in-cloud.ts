import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { replaceFile } from '../../../base/replace-file.ts'
import { commitChangedFiles, fileAtRevisionRemote } from '../../cloud/files-of-save.ts'
import { repoIdOf } from '../../projects/repo-id.ts'

const TEXT_MOST = 512 * 1024
const NO_ID = { ok: false, error: 'this project has no repository id yet' } as const

type ChangedFiles =
  { ok: true; files: { path: string; change: 'add' | 'modify' | 'delete' }[] } | { ok: false; error: string }

const CHANGES = { A: 'add', M: 'modify', D: 'delete' } as const

/** Which files one save changed, asked of the cloud. */
export async function commitFilesAt(root: string, save: number, branchId?: string): Promise<ChangedFiles> {
  const repository = repoIdOf(root)
  if (!repository) return NO_ID
  const changed = await commitChangedFiles(repository, save, branchId)
  if (!changed.ok) return changed
  return { ok: true, files: changed.files.map(({ path, change }) => ({ path, change: CHANGES[change] ?? 'modify' })) }
}

/** `path` is where the bytes were written; `text` comes with short texts. */
type FileRead = { ok: true; path: string; text?: string; contentType: string } | { ok: false; error: string }

/** One file at one save, read from the cloud into a file here. */
export async function fileAtRev(
  root: string,
  save: number,
  path: string,
  options: { branch?: string; outPath?: string } = {},
): Promise<FileRead> {
  const repository = repoIdOf(root)
  if (!repository) return NO_ID
  const read = await fileAtRevisionRemote(repository, save, path, options.branch)
  if (!read.ok) return { ok: false, error: read.error || 'could not read that file' }
  const safeName = path.replace(/[^A-Za-z0-9._-]+/g, '_').slice(-80)
  const file = options.outPath
    ? resolve(options.outPath)
    : join(mkdtempSync(join(tmpdir(), 'velloran-fileat-')), `${repository}-${save}-${safeName}`)
  mkdirSync(dirname(file), { recursive: true })
  replaceFile(file, read.bytes)
  const isShortText = read.contentType.startsWith('text/') && read.bytes.length < TEXT_MOST
  return {
    ok: true,
    path: file,
    contentType: read.contentType,
    ...(isShortText ? { text: Buffer.from(read.bytes).toString('utf8') } : {}),
  }
}
