/** Puts back the working files of a save in part that was cut short. */
export async function restorePartialBackups(_root: string): Promise<{ restored: string[]; kept: string[] }> {
  throw new Error('not built')
}
