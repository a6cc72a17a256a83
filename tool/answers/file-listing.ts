import { join } from 'node:path'
import { formatBytes } from '../../src/base/sizes.ts'
import { listFiles } from '../../src/vault/folders/list-files.ts'
import { saveFolder } from '../../src/vault/history/files-at-saves/stream-from-cloud.ts'
import { outgoing } from '../../src/vault/history/outgoing.ts'
import { viewRulesOf } from '../../src/vault/history/view-rules-file.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { previewLink } from '../../src/vault/publishing/preview-link.ts'
import { answer, refuse, shown } from './answer.ts'
import { rows } from './cut-long-lists.ts'

type Listed = { ok: true; files: ListedFile[] } | { ok: false; error: string }
/** `here` tells of a copy's file whether it lies on this disk. */
type ListedFile = { path: string; size: number; isDir: boolean; here?: boolean }

/** One folder of a copy: of its save as the cloud has it, whether its files are here or not. */
export async function filesIn(root: string, folder: string): Promise<Listed> {
  if (isPublished(root)) {
    const listed = await saveFolder(root, folder)
    if (listed.ok) {
      return { ok: true, files: listed.entries.map(({ rel, size, isDir, here }) => ({ path: rel, size, isDir, here })) }
    }
    if (viewRulesOf(root).mode !== 'whole') {
      const { unsent } = await outgoing(root)
      const error = unsent
        ? 'the cloud lists the files of a partial copy, and its newest save was not sent yet: `quarn push` first'
        : listed.error
      return { ok: false, error }
    }
  }
  // All of its files lie here.
  const files = listFiles(join(root, folder)).map(({ name, size, isDir }) => {
    return { path: folder === '' ? name : `${folder}/${name}`, size, isDir, here: true }
  })
  return { ok: true, files }
}

export function tellFiles(listed: Listed): void {
  answer(listed, ({ files }) => (files.length > 0 ? rows(files.map(line)) : 'it holds no files'))
}

/** Everything behind a link, without a copy of it. */
export async function tellFilesOfLink(link: string): Promise<void> {
  const seen = await previewLink(link)
  if (!seen.ok && seen.error.includes('HTTP 401'))
    return refuse('that link is private: sign in as somebody who may open it')
  tellFiles(seen.ok ? { ok: true, files: seen.leaves.map(leaf => ({ ...leaf, isDir: false })) } : seen)
}

function line({ path, size, isDir, here }: ListedFile): string {
  const about = [!isDir && formatBytes(size), here === false && 'not on this computer'].filter(Boolean).join(', ')
  return `${shown(path)}${isDir ? '/' : ''}${about ? `  (${about})` : ''}`
}
