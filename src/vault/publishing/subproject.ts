export type SubprojectCreated =
  | {
      ok: true
      /** The subproject's repository id. */
      project: string
      name: string
      at: string
      /** How many files it took along. */
      moved: number
      copy: string
      link?: string
      saved: boolean
    }
  | { ok: false; error: string; copy?: string }

/** Makes a folder of a published project a project of its own, published to the same team and linked in its place. */
export async function createSubproject(_root: string, _folder: string): Promise<SubprojectCreated> {
  throw new Error('not built')
}
