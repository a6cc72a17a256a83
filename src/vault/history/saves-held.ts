/** Which of these saves the copy holds, in lower case. */
export async function savesHeld(copy: string, ids: string[]): Promise<Set<string>> {
  throw new Error('not built')
}
