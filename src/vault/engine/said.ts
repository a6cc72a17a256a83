import type { KelmResult } from './kelm-result.ts'

/**
 * What the engine's output means. Its words stand here only: whoever has to know asks `engineSaid(output, 'behind the
 * branch')`, and a change of the engine's words changes one line.
 */
/** The vault refused a run's token. */
export const STALE_TOKEN = /token_stale|\bNot authenticated\b/

const WORDS = {
  // A push.
  'behind the branch': /diverged|revisions?\s+behind|sync to merge/i,
  'merge it here':
    /fast-forward merge has conflicts|fast-forward merge failed due to conflicts|sync and merge locally/i,
  'begins on a save the vault lacks': /the save it starts from is not on that branch of the vault/i,
  'parent branch takes no saves': /main is protected|main_protected|required actions have passed|required_actions/i,
  'main is protected': /main is protected on this project/i,
  'merged at once': /fast-forward merged on server/i,
  accepted: /^Accepted: merged onto the branch behind this answer\./m,
  'may be about the account': /url|upload|denied|quota|limit|refus|permission/i,
  'run is stale': /run_stale|branch moved while|not a fast-forward/i,
  'nothing to send': /already pushed and at remote latest|already at latest/i,
  'project unknown to the vault': /Failed to load repository metadata/i,
  'may not push': /Failed to store fragments, remote error: Not authorized to access repository/i,
  'refused for good':
    /Not authorized to access repository|permission denied|permission_denied|main_protected|no_write/i,
  'connection lost': /Disconnected|connection|connect:|refused|timed out|timeout|unreachable|no route/i,
  // A sync.
  'not merged on the vault yet': /Not a fast-forward: the remote does not hold this copy's saves yet/,
  'edits in the way': /Local modifications prevent synchronization|File has local changes/i,
  'branch is empty there': /Remote latest revision is 0{64}(?![0-9a-f])/i,
  merging: /performing merge|Starting merge of branch|3-way diff/i,
  'already there': /Already on branch/i,
  'copy moved': /Synchronizing to revision|Calculating deltas/i,
  'local history only': /could not read remote revision.*synchronizing against local history only/i,
  'may have clashed': /staged state|conflict/i,
  'files clash': /\b[1-9]\d* conflicted/i,
  'a link brings nothing': / stays as it is: the linked project has no /,
  // A branch.
  'unknown branch': /Invalid branch/i,
  'switch needs the vault':
    /Address not found:\s*[0-9a-f]{32,}|Failed to synchronize state|failed to load current latest state|deserializing state|Invalid branch/i,
  // Whether the vault answered.
  'vault busy':
    /Disconnected|\b503\b|\bunavailable\b|could not answer; try again|cannot be read right now|could not read remote revision/i,
  'heard the vault at a sync':
    /Remote latest revision|Sync from remote|Synchronizing to revision|could not read remote revision/i,
  'heard the vault at a push':
    /ahead of remote|Pushing \d+ fragment|Pushed |Remote latest revision|nothing to push|up to date/i,
  'stale token': STALE_TOKEN,
  // A save.
  'metadata unknown': /unexpected argument '--metadata'/,
  'nothing to save': /nothing (?:is )?staged|nothing to commit|no changes/i,
  'branch moved on meanwhile': /branch has been advanced by another instance/i,
  'still in conflict': /still in conflict/i,
  erased: /"fileObliterate"/,
  // A read.
  'piece not here': /address not found/i,
  // Anything.
  'not found': /not found/i,
  'not signed in': /authentication credentials|authorization header|not authorized|unauthenticated/i,
  'no such place': /Invalid path/,
  'already exists': /already exist/i,
  'disk full': /no space left|not enough space|disk full|disk is full|ENOSPC/i,
  'an error inside': /\[error\]/i,
} satisfies Record<string, RegExp>

export type Meaning = keyof typeof WORDS

export function engineSaid(output: string, meaning: Meaning): boolean {
  return WORDS[meaning].test(output)
}

/** Whether a run failed: the engine may end well although something inside it did not. */
export function hasFailed({ ok, out }: KelmResult): boolean {
  return !ok || engineSaid(out, 'an error inside')
}
