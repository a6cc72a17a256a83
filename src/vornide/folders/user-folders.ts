import type { Facts } from '../../desktop/desktop.ts'

const NAMES = ['home', 'desktop', 'downloads', 'documents', 'videos'] as const

/** Where the person's own folders are; null for one that the system does not know. */
export function userFolders(facts: Pick<Facts, 'folder'>): Record<(typeof NAMES)[number], string | null> {
  const place = (name: (typeof NAMES)[number]) => {
    try {
      return facts.folder(name)
    } catch {
      return null
    }
  }
  return Object.fromEntries(NAMES.map(name => [name, place(name)])) as never
}
