/** A folder of a project that the engine fills from another project. */
export type ProjectLink = {
  path: string
  /** The linked project's repository id. */
  project: string
  /** The folder of the linked project that fills it; "/" for all of it. */
  source: string
  branch: string
  tracking: boolean
  /** The save it is pinned to, or "". */
  pin: string
  /** The person has no access to the linked project, so the folder is empty. */
  locked: boolean
}

export type LinksListed = { ok: true; links: ProjectLink[] } | { ok: false; error: string }

/** The project's links. A link that shows locked is looked at once more with a fresh token. */
export async function projectLinks(_root: string): Promise<LinksListed> {
  throw new Error('not built')
}

export async function linksListed(_root: string): Promise<LinksListed> {
  throw new Error('not built')
}

/** The ids of the projects linked into a copy, which a push must cover with its token. */
export async function linkedHere(_root: string): Promise<string[]> {
  throw new Error('not built')
}

/** Fills a folder from another project: an id or a share address, or one of its folders, or a pinned save. */
export async function addProjectLink(
  _root: string,
  _folder: string,
  _target: string,
  _source = '/',
  _pin?: string,
): Promise<{ ok: true; project: string } | { ok: false; error: string }> {
  throw new Error('not built')
}

export async function removeProjectLink(
  _root: string,
  _folder: string,
): Promise<{ ok: true } | { ok: false; error: string }> {
  throw new Error('not built')
}
