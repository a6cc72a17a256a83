/** The vault's branch moved on: sync, then push again. */
export const DIVERGED = /diverged|revisions?\s+behind|sync to merge/i
/** Both sides changed a file, so the merge has to be made here. */
export const MERGE_REFUSED =
  /fast-forward merge has conflicts|fast-forward merge failed due to conflicts|sync and merge locally/i
/** The branch starts at a save that the vault's parent branch lacks. */
export const PARENT_NOT_THERE = /the save it starts from is not on that branch of the vault/i
/** The parent branch takes no saves from this person, or none yet. */
export const PARENT_KEPT_FROM_YOU = /main is protected|main_protected|required actions have passed|required_actions/i
export const FAST_FORWARDED = /fast-forward merged on server/i
/** The vault took the push and merges it later. */
export const ACCEPTED = /^Accepted: merged onto the branch behind this answer\./m
/** A fast-forward-only sync while the vault has not merged this copy's saves yet. */
export const NOT_YET_MERGED = /Not a fast-forward: the remote does not hold this copy's saves yet/

/** A sync that would write over unsaved edits: until they are saved, no further try gets by. */
export const EDITS_IN_THE_WAY = /Local modifications prevent synchronization|File has local changes/i

/** The last line that is output and no progress. */
export function lastOutputLine(out: string, most: number): string | undefined {
  const lines = out.split('\n').map(line => line.trim())
  return lines.findLast(line => line !== '' && !line.startsWith('[Debug]'))?.slice(0, most)
}
