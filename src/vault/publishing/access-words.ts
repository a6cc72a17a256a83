/** How to bring the files of a copy down that holds only its history and file list. */
export function accessWords(_name: string, _bytes: number | null): string {
  throw new Error('not built yet')
}
