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
import { asks, changes, looks, push } from './table.ts'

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
  vaultBoard: looks('vault:board', [project]),
  vaultClaim: changes('vault:claim', [project, text, early(flag)]),
  vaultClaims: looks('vault:claims', [project]),
  vaultPins: looks('vault:pins', [project]),
  vaultPinsChange: changes('vault:pins-change', [project, asGiven]),
  vaultPresence: looks('vault:presence', [project]),
  vaultSaveTags: changes('vault:save-tags', [project, saves, texts, texts, filled(texts, [])]),
  vaultSwarm: changes('vault:swarm', [project, rule]),
  vaultTagCounts: looks('vault:tag-counts', [project]),
  vaultTagDefaults: looks('vault:tag-defaults', []),
  vaultTagFilter: looks('vault:tag-filter', [project, query]),
  vaultTagHidden: looks('vault:tag-hidden', [project]),
  vaultTagMarks: looks('vault:tag-marks', [project]),
  vaultTagParents: looks('vault:tag-parents', [project]),
  vaultTagRefresh: looks('vault:tag-refresh', [project]),
  vaultTagSet: changes('vault:tag-set', [
    project,
    texts,
    texts,
    texts,
    options({ parents: textsIfList, anyParent: flag, clear: flag, set: textsIfList, expires: textIfText }),
  ]),
  vaultTeamBoard: looks('vault:team-board', [text]),
  vaultTeamRules: changes('vault:team-rules', [text, filled(rule, null)]),
  vaultTeamThreadBy: looks('vault:team-thread-by', [text, text, filled(options(reading), {})]),
  vaultTeamThreadClock: changes('vault:team-thread-clock', [
    text,
    teamThread,
    clock,
    filled(options({ entry: textIfText, ...from }), {}),
  ]),
  vaultTeamThreadDelete: changes('vault:team-thread-delete', [
    text,
    teamThread,
    filled(filledText, null),
    filled(options(from), {}),
  ]),
  vaultTeamThreadPin: changes('vault:team-thread-pin', [
    text,
    teamThread,
    textOrEmpty,
    early(flag),
    filled(options(from), {}),
  ]),
  vaultTeamThreadRead: looks('vault:team-thread-read', [
    text,
    teamTarget,
    filled(options({ ...reading, ...from }), {}),
  ]),
  vaultTeamThreadRemove: asks('vault:team-thread-remove', [text, teamThread, textOrEmpty, filled(options(from), {})]),
  vaultTeamThreadWrite: changes('vault:team-thread-write', [
    text,
    teamThread,
    text,
    filled(options({ replyTo: textIfText, expires: textIfText, title, ...from }), {}),
  ]),
  vaultTeamThreads: looks('vault:team-threads', [text]),
  vaultTeamThreadsKept: looks('vault:team-threads-kept', [text, filled(options(from), {})]),
  vaultThreadBy: looks('vault:thread-by', [project, text, options(reading)]),
  vaultThreadClock: changes('vault:thread-clock', [project, thread, clock, filled(options({ entry: textIfText }), {})]),
  vaultThreadDelete: changes('vault:thread-delete', [project, thread, filled(filledText, null)]),
  vaultThreadPin: changes('vault:thread-pin', [project, thread, textOrEmpty, early(flag)]),
  vaultThreadRead: looks('vault:thread-read', [project, thread, options(reading)]),
  vaultThreadRemove: asks('vault:thread-remove', [project, thread, textOrEmpty]),
  vaultThreadWrite: changes('vault:thread-write', [
    project,
    thread,
    text,
    options({ replyTo: textIfText, expires: duration, title }),
  ]),
  vaultThreads: looks('vault:threads', [project]),
  vaultThreadsKept: looks('vault:threads-kept', [project]),
  onPinsChanged: push('pins:changed', { to: 'every window' }),
}
