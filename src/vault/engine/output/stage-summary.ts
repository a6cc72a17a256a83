/** The line with which the engine ends a stage: "<N> files (<M> modified, <A> added, <D> deleted, <V> moved)". */
const SUMMARY = /(\d+) files \((\d+) modified, (\d+) added, (\d+) deleted, (\d+) moved\)/

/** How many files are staged; nothing when the output has no summary. */
export function stagedFileCount(out: string): number | undefined {
  const count = SUMMARY.exec(out)?.[1]
  return count === undefined ? undefined : Number(count)
}

export function stagedAdditions(out: string): number {
  return Number(SUMMARY.exec(out)?.[3] ?? 0)
}

export function stagedDeletions(out: string): number {
  return Number(SUMMARY.exec(out)?.[4] ?? 0)
}
