export type PlaceInProject = { projectPath: string; rel: string }

/** The registered project that holds an absolute path, and the path inside it. */
export function copyOfPath(_path: string): PlaceInProject | null {
  throw new Error('not built yet')
}
