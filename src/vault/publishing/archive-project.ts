import { resolve } from 'node:path'
import { refused } from '../../base/refused.ts'
import { type Archived, type ArchiveOptions, archiveHosted } from '../cloud/share-archive.ts'
import { shareLink } from '../cloud/share-links.ts'
import { insideProjectRefusal } from '../folders/folder-refusal.ts'
import { readSaves } from '../history/read-saves.ts'
import { slugFor } from '../projects/cloud-address.ts'
import { projectOf, projectsNow } from '../projects/projects-file.ts'

type ArchiveWish = Omit<ArchiveOptions, 'save'> & {
  out: string
  /** Its number, with or without a leading "v", or its id; the newest when absent. */
  save?: string | number
}

/** Downloads one save of a hosted project as an archive. */
export async function archiveProject(root: string, wish: ArchiveWish): Promise<Archived> {
  const record = projectOf(projectsNow(), root)
  if (!record) return refused('project not found')
  if (!(record.vaultAt || record.hostedUrl) || record.cloudDeletedAt || record.remoteGoneAt) {
    return refused('an archive is read from the hosted project: push it first (`quarn push`)')
  }
  const out = resolve(wish.out)
  const inside = insideProjectRefusal(record.path, out, 'archive')
  if (inside) return refused(inside)
  const number = /^v?(\d+)$/i.exec(String(wish.save ?? '').trim())?.[1]
  if (number === undefined) return archiveLink(shareLink(slugFor(record.path)), { ...wish, out })
  const save = await saveNumbered(record.path, Number(number))
  if (!save) {
    return refused(`no save ${number} on the branch this copy is on: \`quarn log\` lists them`)
  }
  return archiveLink(shareLink(slugFor(record.path)), { ...wish, out, save })
}

/** Downloads one save of any share link as an archive. */
export function archiveLink(link: string, { out, save: given, ...options }: ArchiveWish): Promise<Archived> {
  const save = String(given ?? '').trim()
  return archiveHosted(link, out, { ...options, ...(save && { save }) })
}

/** The id of a save of the branch that the copy is on. */
async function saveNumbered(root: string, number: number): Promise<string | undefined> {
  const read = await readSaves(root, { count: 1, revision: `@${number}` }, { offline: true })
  return read.rows.find(({ version }) => version === number)?.signature
}
