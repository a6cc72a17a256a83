import type { TagQuery } from '../vault/tags/find-tagged-files.ts'
import type { Clock } from '../vault/team/change-posts.ts'
import type { ThreadTarget } from '../vault/team/thread-target.ts'
import {
  asGiven,
  early,
  filled,
  filledText,
  flag,
  list,
  type Mark,
  numberIfNumber,
  oneOf,
  options,
  project,
  record,
  text,
  textIfText,
  textOrEmpty,
  texts,
  textsIfList,
} from './marks.ts'
import { push, request } from './table.ts'

/** A thread as the board names it. */
const place: Mark<ThreadTarget['place']> = sent => {
  const { level: named, key, label } = record(sent)
  const level = oneOf(['team', 'project', 'folder', 'file', 'branch'], undefined)(named)
  return level && { level, key: textOrEmpty(key), ...(typeof label === 'string' && { label }) }
}
/** A thread where no project is at hand: one is named by its id. With nothing set it is the team's own. */
const teamTarget: Mark<ThreadTarget> = options({ place, project: textIfText, path: textIfText }) as Mark<ThreadTarget>
/** What names a thread wrongly must not change the team's own. */
const exactly =
  (target: Mark<ThreadTarget>): Mark<ThreadTarget> =>
  sent => {
    const [given, taken] = [record(sent), target(sent)]
    const names = ['place', 'project', 'path'] as const
    if (names.some(name => given[name] && taken[name] === undefined)) throw new Error('that is no thread of a board')
    return taken
  }
const teamThread = exactly(teamTarget)
/** A thread that a project's folder points at. */
const thread = exactly(
  options({ place, project: sent => (sent ? true : undefined), path: textIfText }) as Mark<ThreadTarget>,
)

/** How long something is to be shown: for good, no longer, or for a time. */
const clock: Mark<Clock> = sent => {
  const { keep, expire, expires } = record(sent)
  if (keep === true) return { keep }
  return expire === true ? { expire } : { expires: typeof expires === 'number' ? expires : textOrEmpty(expires) }
}
const duration: Mark<number | string | undefined> = sent => numberIfNumber(sent) ?? textIfText(sent)
const title: Mark<string | undefined> = sent => textIfText(sent)?.trim() || undefined

/** Which entries of a thread to read. */
const reading = { before: textIfText, limit: numberIfNumber, hidden: flag }
/** The project whose folder a team's board is used from. */
const from = { from: filledText }

const rule = oneOf(['off', 'files', 'full'], undefined)
const query: Mark<TagQuery> = options({
  all: textsIfList,
  any: textsIfList,
  none: textsIfList,
  under: textsIfList,
  parents: textsIfList,
  notParents: textsIfList,
  prefix: textIfText,
  name: textIfText,
})
/** Saves by their numbers or ids. */
const saves: Mark<(string | number)[]> = sent => list(sent).map(save => numberIfNumber(save) ?? String(save))

/** What the page can ask about tags, boards, claims, pins. */
export const teamChannels = {
  vaultBoard: request('vault:board', [project]),
  vaultClaim: request('vault:claim', [project, text, early(flag)]),
  vaultClaims: request('vault:claims', [project]),
  vaultPins: request('vault:pins', [project]),
  vaultPinsChange: request('vault:pins-change', [project, asGiven]),
  vaultPresence: request('vault:presence', [project]),
  vaultSaveTags: request('vault:save-tags', [project, saves, texts, texts, filled(texts, [])]),
  vaultSwarm: request('vault:swarm', [project, rule]),
  vaultTagCounts: request('vault:tag-counts', [project]),
  vaultTagDefaults: request('vault:tag-defaults', []),
  vaultTagFilter: request('vault:tag-filter', [project, query]),
  vaultTagHidden: request('vault:tag-hidden', [project]),
  vaultTagMarks: request('vault:tag-marks', [project]),
  vaultTagParents: request('vault:tag-parents', [project]),
  vaultTagRefresh: request('vault:tag-refresh', [project]),
  vaultTagSet: request('vault:tag-set', [
    project,
    texts,
    texts,
    texts,
    options({ parents: textsIfList, anyParent: flag, clear: flag, set: textsIfList, expires: textIfText }),
  ]),
  vaultTeamBoard: request('vault:team-board', [text]),
  vaultTeamRules: request('vault:team-rules', [text, filled(rule, null)]),
  vaultTeamThreadBy: request('vault:team-thread-by', [text, text, filled(options(reading), {})]),
  vaultTeamThreadClock: request('vault:team-thread-clock', [
    text,
    teamThread,
    clock,
    filled(options({ entry: textIfText, ...from }), {}),
  ]),
  vaultTeamThreadDelete: request('vault:team-thread-delete', [
    text,
    teamThread,
    filled(filledText, null),
    filled(options(from), {}),
  ]),
  vaultTeamThreadPin: request('vault:team-thread-pin', [
    text,
    teamThread,
    textOrEmpty,
    early(flag),
    filled(options(from), {}),
  ]),
  vaultTeamThreadRead: request('vault:team-thread-read', [
    text,
    teamTarget,
    filled(options({ ...reading, ...from }), {}),
  ]),
  vaultTeamThreadRemove: request('vault:team-thread-remove', [
    text,
    teamThread,
    textOrEmpty,
    filled(options(from), {}),
  ]),
  vaultTeamThreadWrite: request('vault:team-thread-write', [
    text,
    teamThread,
    text,
    filled(options({ replyTo: textIfText, expires: textIfText, title, ...from }), {}),
  ]),
  vaultTeamThreads: request('vault:team-threads', [text]),
  vaultTeamThreadsKept: request('vault:team-threads-kept', [text, filled(options(from), {})]),
  vaultThreadBy: request('vault:thread-by', [project, text, options(reading)]),
  vaultThreadClock: request('vault:thread-clock', [project, thread, clock, filled(options({ entry: textIfText }), {})]),
  vaultThreadDelete: request('vault:thread-delete', [project, thread, filled(filledText, null)]),
  vaultThreadPin: request('vault:thread-pin', [project, thread, textOrEmpty, early(flag)]),
  vaultThreadRead: request('vault:thread-read', [project, thread, options(reading)]),
  vaultThreadRemove: request('vault:thread-remove', [project, thread, textOrEmpty]),
  vaultThreadWrite: request('vault:thread-write', [
    project,
    thread,
    text,
    options({ replyTo: textIfText, expires: duration, title }),
  ]),
  vaultThreads: request('vault:threads', [project]),
  vaultThreadsKept: request('vault:threads-kept', [project]),
  onPinsChanged: push('pins:changed', { to: 'every window' }),
}
