/** A failed commit in words for the person. */
export async function commitFailDetail(_root: string, _out: string): Promise<string> {
  throw new Error('not built')
}
export function commitRefusal(_out: string): string {
  throw new Error('not built')
}
/** One line for a refused reset or restore; `what` is for example "the restore". */
export function refusalLine(_out: string, _what: string): string {
  throw new Error('not built')
}
