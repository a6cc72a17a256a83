/** A free place in the versions folder for `by`'s version of a file. `taken` holds lower-cased paths. */
export function versionPath(root: string, path: string, by: string, taken: Set<string>): string {
  throw new Error(`not built: ${root} ${path} ${by} ${taken.size}`)
}

/** The first free `<stem>-2<ext>`, `-3`, ... next to a file. */
export function numberedSibling(root: string, path: string, taken: Set<string>): string {
  throw new Error(`not built: ${root} ${path} ${taken.size}`)
}

/** A free place next to a file for a copy of another version of it. `mine` are copies that may be written again. */
export function besidePath(root: string, path: string, word: string, mine: string[], taken: Set<string>): string {
  throw new Error(`not built: ${root} ${path} ${word} ${mine} ${taken.size}`)
}
