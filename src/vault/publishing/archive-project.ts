import type { Archived, ArchiveOptions } from '../cloud/share-archive.ts'

export type ArchiveWish = Omit<ArchiveOptions, 'save'> & { out: string; save?: string | number }

/** Downloads one save of a hosted project as an archive. */
export async function archiveProject(_root: string, _wish: ArchiveWish): Promise<Archived> {
  throw new Error('not built')
}

/** Downloads one save of any share link as an archive. */
export async function archiveLink(_link: string, _wish: ArchiveWish): Promise<Archived> {
  throw new Error('not built')
}
