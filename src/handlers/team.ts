/*
 * Connects the page's team channels to the vault's functions for tags, threads, claims and pins.
 * Many entries hand the vault function over as it is; the others reorder arguments, choose between
 * reading and setting, or add that a person is acting. Removing a post for good returns a question
 * together with the action, and the text of the question is looked up among the kept threads.
 */
import { plainText } from '../base/plain-text.ts'
import { inRows, type Question } from '../base/question.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { teamChannels } from '../channels/team.ts'
import {
  boardOfProject,
  boardOfTeam,
  changeProjectPins,
  expandTagTargets,
  filterProjectTags,
  onPinsChanged,
  pinsChangeOf,
  projectClaim,
  projectClaims,
  projectHiddenTags,
  projectParentCounts,
  projectPins,
  projectPresence,
  projectSaveTags,
  projectTagCounts,
  projectTagMarks,
  projectThreads,
  projectThreadsKept,
  refreshProjectTags,
  setProjectTags,
  setSwarmOfProject,
  setTeamRules,
  swarmOfProject,
  tagDefaults,
  teamRules,
  teamThreadBy,
  teamThreadClock,
  teamThreadDelete,
  teamThreadPin,
  teamThreadRead,
  teamThreadRemove,
  teamThreads,
  teamThreadsKept,
  teamThreadWrite,
  threadBy,
  threadClock,
  threadDelete,
  threadPin,
  threadRead,
  threadRemove,
  threadWrite,
} from '../vault/index.ts'
import { unasked } from './wrap-handlers.ts'

/** The page speaks for the person before it, even where the application was started by an agent. */
const person = true

/**
 * Where options come from the page, person is spread after them, so a page that sends person:
 * false cannot change who is named as the author. Keep that order in new entries.
 */
export const teamHandlers = {
  vaultTagMarks: projectTagMarks,
  vaultTagCounts: projectTagCounts,
  vaultTagFilter: (project, query) => filterProjectTags(project, query),
  vaultTagRefresh: refreshProjectTags,
  vaultTagParents: projectParentCounts,
  vaultTagDefaults: () => tagDefaults({}),
  vaultTagHidden: projectHiddenTags,
  // Targets may be patterns, and setProjectTags takes paths, so they are expanded first. If that
  // fails, no tag is set.
  vaultTagSet: async (project, targets, add, remove, options) => {
    const { paths } = await expandTagTargets(project, targets)
    return setProjectTags(project, paths, add, remove, { ...options, person })
  },
  vaultSaveTags: (project, saves, add, remove, parents) =>
    projectSaveTags(project, saves, add, remove, { parents, person }),

  vaultBoard: boardOfProject,
  // One channel both reads and sets: without a rule it only tells the present one.
  vaultSwarm: (project, rule) => (rule ? setSwarmOfProject(project, rule) : swarmOfProject(project)),
  vaultThreads: projectThreads,
  vaultThreadsKept: projectThreadsKept,
  vaultThreadRead: threadRead,
  vaultThreadBy: threadBy,
  vaultThreadWrite: (project, target, text, options) => threadWrite(project, target, text, { ...options, person }),
  vaultThreadClock: (project, target, clock, options) => threadClock(project, target, clock, { ...options, person }),
  vaultThreadDelete: (project, target, entry) => threadDelete(project, target, entry, { person }),
  vaultThreadPin: (project, target, entry, pin) => threadPin(project, target, entry, pin, { person }),
  // Asks before erasing, except for a post found among the unsent. If the kept threads cannot be
  // read, nothing proves that it is unsent, and the question is asked.
  vaultThreadRemove: async (project, target, entry) => {
    const kept = await projectThreadsKept(project)
    // Only prepared here; nothing is removed until act is called.
    const act = () => threadRemove(project, target, entry, { person })
    // One that the cloud never took only lies here.
    return kept.ok && kept.unsent.some(({ id }) => id === entry)
      ? unasked(act)
      : { question: toErase(kept, entry), act }
  },

  vaultTeamBoard: boardOfTeam,
  // Setting and reading share the channel as in vaultSwarm, but reading asks for a fresh answer.
  vaultTeamRules: (team, rule) => (rule ? setTeamRules(team, rule) : teamRules(team, { fresh: true })),
  vaultTeamThreads: teamThreads,
  vaultTeamThreadsKept: teamThreadsKept,
  vaultTeamThreadRead: teamThreadRead,
  vaultTeamThreadBy: teamThreadBy,
  vaultTeamThreadWrite: (team, target, text, options) => teamThreadWrite(team, target, text, { ...options, person }),
  vaultTeamThreadClock: (team, target, clock, options) => teamThreadClock(team, target, clock, { ...options, person }),
  vaultTeamThreadDelete: (team, target, entry, options) =>
    teamThreadDelete(team, target, entry, { ...options, person }),
  vaultTeamThreadPin: (team, target, entry, pin, options) =>
    teamThreadPin(team, target, entry, pin, { ...options, person }),
  // Unlike vaultThreadRemove this asks in every case. The same options go to the lookup and to the
  // removal.
  vaultTeamThreadRemove: async (team, target, entry, options) => ({
    question: toErase(await teamThreadsKept(team, options), entry),
    act: () => teamThreadRemove(team, target, entry, { ...options, person }),
  }),

  vaultClaims: project => projectClaims(project, { person }),
  vaultClaim: (project, ticket, release) => projectClaim(project, ticket, { release, person }),
  vaultPresence: projectPresence,
  vaultPins: projectPins,
  // What the page sent is checked first. If it is no valid change, the vault is not called, and
  // the refusal has an empty pins list so that the page can read it like a result.
  vaultPinsChange: (project, sent) => {
    const change = pinsChangeOf(sent)
    return change
      ? changeProjectPins(project, change)
      : { ok: false, pins: [], error: 'a pin change is toggle, add or remove' }
  },
  onPinsChanged,
} satisfies HandlersOf<typeof teamChannels>

/**
 * The most rows of a post that the question shows, so that a long one does not fill the dialog.
 */
const ROWS_SHOWN = 20

/** Shows how the post begins, where this computer has it. */
function toErase(kept: Awaited<ReturnType<typeof teamThreadsKept>>, entry: string): Question {
  // Searches the entries of all kept threads together. If they could not be read, or the post is
  // not among them, no text is found and the question shows only the warning.
  const posts = kept.ok ? kept.threads.flatMap(({ entries }) => entries) : []
  const said = inRows(plainText(posts.find(({ id }) => id === entry)?.text), ROWS_SHOWN).seen
  const detail = 'Nobody can read it again. If you did not just ask for this, choose Cancel.'
  return { text: 'Erase this post for good?', detail: said ? `${said}\n\n${detail}` : detail, yes: 'Erase' }
}
