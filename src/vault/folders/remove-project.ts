/** Takes a project off the list, and on request moves a folder that the system made to the trash. */
export async function removeProject(_path: string, _trash = false): Promise<void> {
  throw new Error('not built')
}
