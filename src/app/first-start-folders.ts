import type { Facts } from '../desktop/desktop.ts'
import { pathKey } from '../install/path-key.ts'
import { isHalfMade } from '../vault/folders/folder-for-copy.ts'
import type { ProjectsState } from '../vault/folders/projects-state.ts'
import { SUGGESTIONS_MOST } from '../vault/folders/suggestions.ts'
import { browseDir } from '../vornide/folders/list-dir.ts'
import { noteSuggested, projectRoots } from './ask-before-changing.ts'

type Suggestion = NonNullable<ProjectsState['suggestions']>[number]

const OWN = ['documents', 'pictures', 'desktop'] as const
const LOOKED_AT = 500
/** Programs keep their pictures and films in folders that look like one file on a Mac. */
const NO_WORK = /^\.|\.\w+library$/i

/** Where somebody has no project yet: the latest among their own folders, to keep the history of. */
export async function ownFolders(facts: Pick<Facts, 'folder'>): Promise<Suggestion[]> {
  if (projectRoots().length > 0) return []
  return (await Promise.all(OWN.map(name => foldersIn(facts, name).catch(() => [])))).flat()
}

/** The projects' state with these folders among the suggested ones. */
export function withOwnFolders(own: Suggestion[], state: ProjectsState): ProjectsState {
  if (!state.suggestions) return state
  const all = new Map([...own, ...state.suggestions].map(one => [pathKey(one.path), one]))
  const suggestions = [...all.values()]
    .filter(({ path }) => !isHalfMade(path))
    .sort((a, b) => (b.lastActiveTs ?? 0) - (a.lastActiveTs ?? 0))
    .slice(0, SUGGESTIONS_MOST)
  for (const { path } of suggestions) noteSuggested(path)
  return { ...state, suggestions }
}

/** Not every system knows all of these places. */
async function foldersIn(facts: Pick<Facts, 'folder'>, name: (typeof OWN)[number]): Promise<Suggestion[]> {
  const { entries } = await browseDir(facts.folder(name), LOOKED_AT, { unasked: true })
  return entries
    .filter(({ isDir, name }) => isDir && !NO_WORK.test(name))
    .map(({ path, name, mtime }) => ({ path, name, ...(mtime !== undefined && { lastActiveTs: mtime }) }))
}
