/** Takes up every project again, once per process. */
export async function resumeProjects(): Promise<void> {
  throw new Error('not built')
}
