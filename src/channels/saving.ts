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
import { person, push, request } from './table.ts'

/** Options not given travel as an empty record; null stays what it is. */
const maker = Object.assign(options({ maker: textIfText }), { sends: (given: unknown = {}) => given })
/** What of each file is staged: everything, nothing, or the blocks named. Any other choice is left out. */
const choices: Mark<Record<string, PickChoice>> = sent =>
  Object.fromEntries(
    Object.entries(record(sent)).flatMap(([file, choice]): Array<[string, PickChoice]> => {
      if (Array.isArray(choice)) return [[file, texts(choice)]]
      return choice === 'all' || choice === 'none' ? [[file, choice]] : []
    }),
  )
/** The lines of a file that everybody shares: what is no list must not empty it. */
const lines: Mark<unknown[]> = sent => {
  if (!Array.isArray(sent)) throw new Error('the lines are no list')
  return sent
}
const unlessFalse: Mark<boolean> = sent => sent !== false

/** What the page can ask about saving, sending, getting, clashes. */
export const savingChannels = {
  vaultAbortMerge: request('vault:abort-merge', [project]),
  vaultBlocks: request('vault:blocks', [project, texts]),
  vaultCatchUp: request('vault:catch-up', [project]),
  vaultGetFiles: request('vault:get-files', [
    person,
    project,
    options({ save: textIfGiven, only: texts, to: textIfGiven, versions: flag, open: unlessFalse }),
  ]),
  vaultIgnoreRules: request('vault:ignore-rules', [project]),
  vaultMergeBranch: request('vault:merge-branch', [project, textOrEmpty, textIfText]),
  vaultMyAddresses: request('vault:my-addresses', []),
  vaultPresets: request('vault:presets', []),
  vaultPushNow: request('vault:push-now', [project, options({ bringBack: filledTexts })]),
  vaultResolve: request('vault:resolve', [project, oneOf(['mine', 'theirs', 'file'], 'file')]),
  vaultSaveNow: request('vault:save-now', [project, textUnlessNull, options({ all: flag, yes: flag })]),
  vaultSetAutoPush: request('vault:set-autopush', [project, flag]),
  vaultSetAutoVersion: request('vault:set-auto-version', [project, flag]),
  vaultSetIgnoreRules: request('vault:set-ignore-rules', [project, lines]),
  vaultSettle: request('vault:settle', [
    project,
    texts,
    asGiven,
    options({ by: textIfText, confirm: flag, onto: textIfText }),
  ]),
  vaultStage: request('vault:stage', [project, texts]),
  vaultStagePick: request('vault:stage-pick', [project, choices, options({ unstage: flag })]),
  vaultStaged: request('vault:staged', [project]),
  vaultSuggestIgnore: request('vault:suggest-ignore', [textOrEmpty]),
  vaultSuperposed: request('vault:superposed', [project]),
  vaultSuperposedAll: request('vault:superposed-all', [project]),
  vaultSwap: request('vault:swap', [project, textOrEmpty, options({ to: textIfText, beside: flag, all: flag })]),
  vaultSyncAt: request('vault:sync-at', [project, options({ revision: textIfGiven, only: filledTexts, yes: flag })]),
  vaultTakeSave: request('vault:take-save', [project, textOrEmpty]),
  vaultThree: request('vault:three', [project, textOrEmpty, maker]),
  vaultUnstage: request('vault:unstage', [project, texts]),
  vaultWaitingMerge: request('vault:waiting-merge', [project]),
  vaultWhoAmI: request('vault:whoami', []),
  onPushProgress: push('vault:push-progress', { armedBy: 'vault:push-progress-subscribe' }),
  onPushVerdict: push('vault:push-verdict', { armedBy: 'vault:push-verdict-subscribe' }),
}
