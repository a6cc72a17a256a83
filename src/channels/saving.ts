/*
 * Describes the requests about saving, staging, merging and ignoring as channels with marks, which
 * `register` applies by position before it calls a handler. Marks for single options mostly fall
 * back quietly, so a flag is true only when exactly `true` was sent. Where a wrong guess would
 * change shared content, the mark throws and the handler isn't reached. `maker` also acts on the
 * bridge's side, through `sends`, before the argument travels. Both pushes wait for a page to call
 * their `armedBy` channel.
 */
import type { PickChoice } from '../vault/copy/saves/commit/stage-blocks.ts'
import {
  asGiven,
  filledTexts,
  flag,
  type Mark,
  oneOf,
  options,
  project,
  record,
  textIfGiven,
  textIfText,
  textOrEmpty,
  texts,
  textUnlessNull,
} from './marks.ts'
import { asks, changes, looks, push } from './table.ts'

/** Options not given travel as an empty record; null stays what it is. */
const maker = Object.assign(options({ maker: textIfText }), { sends: (given: unknown = {}) => given })
/** What of each file is staged: everything, nothing, or the blocks named. Any other choice is left out. */
const choices: Mark<Record<string, PickChoice>> = sent =>
  Object.fromEntries(
    Object.entries(record(sent)).flatMap(([file, choice]): Array<[string, PickChoice]> => {
      // A list is kept even when it is empty, so a file with no blocks named still has an entry,
      // while a file whose choice is unknown has none. For example, { a: 'all', b: ['x', 2], c:
      // 'some' } becomes { a: 'all', b: ['x', '2'] }.
      if (Array.isArray(choice)) return [[file, texts(choice)]]
      return choice === 'all' || choice === 'none' ? [[file, choice]] : []
    }),
  )
/** The lines of a file that everybody shares: what is no list must not empty it. */
const lines: Mark<unknown[]> = sent => {
  // Null and undefined throw here too, so emptying the file takes an explicit []. The entries are
  // passed on unchecked, which is why the type stays `unknown[]` and the handler must look at each
  // one.
  if (!Array.isArray(sent)) throw new Error('the lines are no list')
  return sent
}
/**
 * The reverse of `flag`: undefined, null and 0 all count as true. In `vaultGetFiles` an empty
 * record of options therefore gives `open` true but `versions` false, and `open` is never absent.
 */
const unlessFalse: Mark<boolean> = sent => sent !== false

/** What the page can ask about saving, sending, getting, clashes. */
export const savingChannels = {
  vaultAbortMerge: changes('vault:abort-merge', [project]),
  vaultBlocks: looks('vault:blocks', [project, texts]),
  vaultCatchUp: changes('vault:catch-up', [project]),
  vaultGetFiles: asks('vault:get-files', [
    project,
    options({ save: textIfGiven, only: texts, to: textIfGiven, versions: flag, open: unlessFalse }),
  ]),
  vaultIgnorePath: changes('vault:ignore-path', [project, textOrEmpty]),
  vaultIgnoreRules: looks('vault:ignore-rules', [project]),
  vaultMergeBranch: changes('vault:merge-branch', [project, textOrEmpty, textIfText]),
  vaultMyAddresses: looks('vault:my-addresses', []),
  vaultPresets: looks('vault:presets', []),
  vaultPushNow: changes('vault:push-now', [project, options({ bringBack: filledTexts })]),
  vaultResolve: changes('vault:resolve', [project, oneOf(['mine', 'theirs', 'file'], 'file')]),
  vaultSaveNow: changes('vault:save-now', [
    project,
    textUnlessNull,
    options({ all: flag, yes: flag, ticked: filledTexts }),
  ]),
  vaultSetAutoPush: changes('vault:set-autopush', [project, flag]),
  vaultSetAutoVersion: changes('vault:set-auto-version', [project, flag]),
  vaultSetIgnoreRules: asks('vault:set-ignore-rules', [project, lines]),
  vaultSettle: changes('vault:settle', [
    project,
    texts,
    asGiven,
    options({ by: textIfText, confirm: flag, onto: textIfText, saveTyped: flag }),
  ]),
  vaultStage: changes('vault:stage', [project, texts]),
  vaultStagePick: changes('vault:stage-pick', [project, choices, options({ unstage: flag })]),
  vaultStaged: looks('vault:staged', [project]),
  vaultSuggestIgnore: looks('vault:suggest-ignore', [textOrEmpty]),
  vaultSuperposed: looks('vault:superposed', [project]),
  vaultSuperposedAll: looks('vault:superposed-all', [project]),
  vaultSwap: changes('vault:swap', [project, textOrEmpty, options({ to: textIfText, beside: flag, all: flag })]),
  vaultSyncAt: changes('vault:sync-at', [project, options({ revision: textIfGiven, only: filledTexts, yes: flag })]),
  vaultTakeSave: changes('vault:take-save', [project, textOrEmpty]),
  vaultThree: looks('vault:three', [project, textOrEmpty, maker]),
  vaultUnstage: changes('vault:unstage', [project, texts]),
  vaultWaitingMerge: looks('vault:waiting-merge', [project]),
  vaultWhoAmI: looks('vault:whoami', []),
  onPushProgress: push('vault:push-progress', { armedBy: 'vault:push-progress-subscribe' }),
  onPushVerdict: push('vault:push-verdict', { armedBy: 'vault:push-verdict-subscribe' }),
}
