/** The private keys held out of a project's saves. */
export function heldKeysOf(_root: string): string[] {
  throw new Error('not built')
}

export function writeHeldKeys(_root: string, _paths: readonly string[]): void {
  throw new Error('not built')
}

/** The lock lines of held keys and of files held because they could not be read. */
export function contentLocksOf(_root: string, _nothingMarked: boolean): string[] {
  throw new Error('not built')
}

/** A rule that names one path from the project's root. */
export function exactLine(_path: string): string {
  throw new Error('not built')
}
