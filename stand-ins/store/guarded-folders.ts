import { foundName } from '../../src/base/file-names.ts'

/**
 * Folders that no save may bring into a copy, under every name by which some system finds them: Windows knows a folder by a
 * short name too. Projects travel between systems, so every system refuses them all.
 */
const GUARDED = /^(?:\.(quarn|kelm|git|svn|hg)|(quarn|kelm|git|svn|hg)~\d)$/

function guardedFolder(name: string): string | undefined {
  if (!MAY_BE_GUARDED.test(name)) return undefined
  const [, long, short] = GUARDED.exec(foundName(name)) ?? []
  return long ?? short
}

/** Few names begin with a dot or beyond ASCII, or have a "~". */
const MAY_BE_GUARDED = /^[^\0-\x2d\x2f-\x7f]|~/

/** The engine's own folders, at any depth: no save takes them, and none may write them. */
export function isOwnName(name: string): boolean {
  const folder = guardedFolder(name)
  return folder === 'quarn' || folder === 'kelm'
}

/** The folders of version-control programs, which run the commands that they find there: no copy takes them from others. */
export function isToolName(name: string): boolean {
  return guardedFolder(name) !== undefined && !isOwnName(name)
}

/** Whether a folder of a person's own has such a name by chance: no save can take it. */
export function isMistakable(name: string): boolean {
  const folder = guardedFolder(name)
  return folder !== undefined && `.${folder}` !== name.toLowerCase()
}

export function isInToolFolder(path: string): boolean {
  return hasName(path, isToolName)
}

/** Whether a path leads out of its copy, or into a folder that no save may write. */
export function leadsElsewhere(path: string): boolean {
  return hasName(path, name => name === '..' || guardedFolder(name) !== undefined)
}

function hasName(path: string, isSought: (name: string) => boolean): boolean {
  return ANY_MAY_BE_GUARDED.test(path) && path.split('/').some(isSought)
}

const ANY_MAY_BE_GUARDED = /(?:^|\/)[^\0-\x2d\x2f-\x7f]|~/
