/** Remembers which project a share address stands for, so that it can be cloned again without asking. */
export function rememberLink(_key: string, _id: string): void {
  throw new Error('not built')
}
