/** Renews the save number in the project's runtime record; nothing for a project without one. */
export async function refreshVersionCount(project: string): Promise<void> {
  throw new Error('not built')
}
