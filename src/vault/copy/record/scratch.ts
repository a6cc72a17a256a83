/** A fresh path of the caller's own in the copy's scratch folder. */
export function tmpIn(root: string, tag: string): string {
  throw new Error(`not built: ${root} ${tag}`)
}

/** Removes what lies at paths that `tmpIn` gave. Other operations' scratch files stay. */
export function dropTmp(...paths: string[]): void {
  throw new Error(`not built: ${paths}`)
}

/** Renames a file or folder over its target; the target is never removed first. */
export function moveInto(from: string, to: string): void {
  throw new Error(`not built: ${from} ${to}`)
}
