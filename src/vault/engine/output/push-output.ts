import type { KelmResult } from '../kelm-result.ts'
import { scrubKelm } from './error-words.ts'
import { bytesIn } from './output-lines.ts'
import { told, whyStopped } from './why-stopped.ts'

const WORDS = {
  /** The vault's branch has saves that this copy lacks. */
  behind: /diverged|revisions?\s+behind|sync to merge/i,
  /** The vault could not merge the push by itself. */
  mergeHere: /fast-forward merge has conflicts|fast-forward merge failed due to conflicts|sync and merge locally/i,
  /** The branch begins on a save of its parent that the vault lacks. */
  lacksParent: /the save it starts from is not on that branch of the vault/i,
  /** The parent branch takes no saves from this person. */
  parentRefuses: /main is protected|main_protected|required actions have passed|required_actions/i,
  mainProtected: /main is protected on this project/i,
  mayNotPush: /Failed to store fragments, remote error: Not authorized to access repository/i,
  projectUnknown: /Failed to load repository metadata/i,
  mayBeAccount: /url|upload|denied|quota|limit|refus|permission/i,
  /** Trying again is no use. */
  refusedForGood:
    /Not authorized to access repository|permission denied|permission_denied|main_protected|no_write|you did not allow/i,
  /** The person said no to actions that this machine would run. */
  notAllowed: /you did not allow the actions/i,
  connectionLost: /Disconnected|connection|connect:|refused|timed out|timeout|unreachable|no route/i,
  /** The branch moved on while an action's run was going. */
  runIsStale: /run_stale|branch moved while|not a fast-forward/i,
  nothingToSend: /already pushed and at remote latest|already at latest/i,
}

/** What a push answers, and what it came to. */
export type PushRun = ReturnType<typeof pushRun>

export function pushRun({ ok, out }: KelmResult) {
  return {
    ok,
    out,
    ...whyStopped(out),
    ...told(out, WORDS),
    /** The vault merged the push at once. */
    fastForwarded: ok && /fast-forward merged on server/i.test(out),
    /** The vault took the push and merges it later. */
    accepted: ok && /^Accepted: merged onto the branch behind this answer\./m.test(out),
    /** The save that it brought to the vault. */
    save: /Pushed revision \d+ -> ([0-9a-f]{64})/i.exec(out)?.[1]?.toLowerCase(),
    /** How many saves the vault lacked; nothing when the engine did not say. */
    ahead: savesAhead(out),
    sent: pushedTotals(out),
    requiredActions: requiredActionsIn(out),
    broughtBack: broughtBackIn(out),
    /** The vault's sentence on another free account that pushes from this computer. */
    otherAccount: OTHER_FREE_ACCOUNT.exec(scrubKelm(out))?.[0],
  }
}

const OTHER_FREE_ACCOUNT = /we detected another free account pushing from this computer.*?https?:\/\/\S+/i
const PUSHED = /Pushed (\d+) fragment\(s\)(?:, (\d+(?:\.\d+)? (?:bytes|KiB|MiB|GiB)))?/g

/** What a push sent, summed over its output. */
function pushedTotals(output: string): { fragments: number; bytes: number } {
  const sent = { fragments: 0, bytes: 0 }
  for (const [, fragments, size] of output.matchAll(PUSHED)) {
    sent.fragments += Number(fragments)
    if (size) sent.bytes += bytesIn(size)
  }
  return sent
}

function savesAhead(output: string): number | undefined {
  const ahead = /(\d+) revision\(s\) ahead of remote/i.exec(output)?.[1]
  return ahead === undefined ? undefined : Number(ahead)
}

/** How far a push is; the sizes are the engine's texts, such as "1.50 MiB". */
export type SentSoFar = { complete: number; count: number; bytesDone: string; bytesTotal: string }

/** The progress that a line of a push's output tells. */
export function sentSoFar(line: string): SentSoFar | undefined {
  const [, complete, count, bytesDone, bytesTotal] =
    /\[Debug\] Push (\d+)\/(\d+) fragment\(s\), (.+?)\/(.+?)\s*$/.exec(line) ?? []
  if (!bytesDone || !bytesTotal) return undefined
  return { complete: Number(complete), count: Number(count), bytesDone, bytesTotal }
}

/** The same, and the beginning and the end of it. */
export function pushedSoFar(line: string): Partial<SentSoFar> | undefined {
  const begun = /^Pushing (\d+) fragment/.exec(line)?.[1]
  if (begun) return { complete: 0, count: Number(begun) }
  const ended = /^Pushed (\d+) fragment/.exec(line)?.[1]
  return ended ? { complete: Number(ended), count: Number(ended) } : sentSoFar(line)
}

/** The actions that must pass before main takes a refused push. */
function requiredActionsIn(output: string): string | undefined {
  const actions = /main takes a save only once its required actions have passed: ([^\n]*)/i.exec(output)?.[1]
  return actions
    ?.trim()
    .replace(/\.$/, '')
    .replace(/ \(save [0-9a-f]+\)$/i, '')
}

/** What a refused push would have brought back of what was erased, as far as it is named, and the refusal itself. */
function broughtBackIn(output: string): { paths: string[]; words: string } | undefined {
  const found = /this save brings back ([^\n]*?), erased from history[^\n]*/i.exec(output)
  if (!found) return undefined
  const what = found[1] ?? ''
  return { paths: what.startsWith('content') ? [] : what.split(', '), words: found[0].trimEnd() }
}
