/** Whether the file is in the copy's current save. */
export async function fileInVersionQuiet(copy: string, file: string): Promise<boolean> {
  throw new Error('not built')
}

/** The same, telling a save that lacks the file from one that could not be read. */
export async function fileInCurrentSave(copy: string, file: string): Promise<'held' | 'absent' | 'unread'> {
  throw new Error('not built')
}
