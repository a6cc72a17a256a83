/*
 * Connects the page's saving channels to the vault. Many entries hand straight over to a vault
 * function; the others add a check, a question or more words to the answer. Those wrapped in
 * `withState` put their result under a key such as `saved`, beside the projects. Where the person
 * may have to agree, the handler gives back a `question` together with an `act` that holds the
 * work, so nothing is written before `act` runs.
 */
import { guardedDeed } from '../app/ask-before-changing.ts'
import { showInFileManager } from '../app/open-file.ts'
import { plainLine } from '../base/plain-text.ts'
import { inRows, type Question } from '../base/question.ts'
import { refused } from '../base/refused.ts'
import { firstFew } from '../base/texts.ts'
import type { savingChannels } from '../channels/saving.ts'
import type { HandlersOf } from '../channels/table.ts'
import type { Desktop } from '../desktop/desktop.ts'
import { askAnew } from '../vault/actions/ask-before-push.ts'
import { savedThoughNamed } from '../vault/copy/files/saved-though-named.ts'
import { ignorePath } from '../vault/copy/moves/ignore-path.ts'
import { takeObeyedWords } from '../vault/history/files-programs-obey.ts'
import { tellingLeftOut } from '../vault/history/not-on-this-disk.ts'
import {
  abortMerge,
  bringBackNow,
  catchUp,
  commitPaths,
  diffBlocks,
  getFiles,
  ignorePresets,
  ignoreRulesOf,
  mergeBranch,
  mergeWaitsForPerson,
  myAddresses,
  onPushProgress,
  onPushVerdict,
  pushNow,
  readParts,
  resolveConflict,
  resolveThree,
  setAutoPush,
  setAutoVersion,
  setIgnoreRules,
  settleChoiceOf,
  settleSuperposition,
  stagedChanges,
  stagePaths,
  stagePick,
  suggestIgnorePreset,
  superposedClashes,
  superpositionsLabelled,
  swapSuperposition,
  syncNow,
  unstagePaths,
  whoAmI,
} from '../vault/index.ts'
import { agreedRules, letThrough } from '../vault/never-share/agreed-rules.ts'
import { goneRulesWords, newRulesWords } from '../vault/never-share/keep-never-share.ts'
import { neverShareLines } from '../vault/never-share/never-share-list.ts'
import type { PushVerdict } from '../vault/projects/push-records.ts'
import { rulesOfText } from '../vault/rules/never-share-rules.ts'
import { caught, notAProject, unasked, withState } from './wrap-handlers.ts'

const FILES_SHOWN = 20
const ROWS_SHOWN = 30

export const savingHandlers = (desktop: Pick<Desktop, 'shell'>) =>
  ({
    vaultSaveNow: withState('saved', (project, message, options) =>
      commitPaths(project, [], message, { ...options, sendsLater: true }),
    ),
    vaultStaged: staged,
    vaultBlocks: diffBlocks,
    vaultStagePick: stagePick,
    vaultStage: stagePaths,
    vaultUnstage: unstagePaths,
    vaultCatchUp: withState('caughtUp', catchUp),
    vaultSyncAt: withState('pulled', async (project, options) => {
      // Has to be read before the sync, which may change the list: `newRulesWords` needs the
      // earlier state to tell what was added.
      const before = neverShareLines(project)
      const pulled = await tellingLeftOut(project, () => syncNow(project, options))
      return {
        ...pulled,
        obeyed: takeObeyedWords(project),
        letIn: goneRulesWords(pulled.droppedNeverShare),
        keptOut: newRulesWords(project, before),
      }
    }),
    vaultTakeSave: withState('pulled', (project, revision) => syncNow(project, { revision, changed: true })),
    vaultPushNow: withState('pushed', (project, { bringBack }) => {
      // Stands before the choice below, so it holds for a plain push and for one that brings
      // something back.
      askAnew(project)
      return bringBack.length > 0 ? bringBackNow(project, bringBack) : pushNow(project)
    }),
    vaultSetAutoPush: withState('set', setAutoPush),
    vaultSetAutoVersion: withState('set', setAutoVersion),
    // The target is judged before anything is fetched. For `to` = '/x/out' the places are a mkdir
    // and a write of '/x/out'; without `to` there are none. `open` is split off because it is
    // meant for this handler and not for `getFiles`.
    vaultGetFiles: (project, { open, ...options }) => {
      const { to } = options
      const places = to ? (['mkdir', 'write'] as const).map(op => ({ op, path: to })) : []
      const { question, act, no } = guardedDeed(places, async () => {
        const got = await getFiles(project, options)
        // Shows the folder only if files really came. It is not awaited, so the answer does not
        // wait for the file manager.
        if (open && got.to && got.files?.length) void showInFileManager(desktop.shell, got.to)
        return got
      })
      // The order of the spreads matters. In `act` the empty list comes first and only fills in
      // when the result has no `files`; in `no` it comes last, so a refusal has an empty list.
      return { question, act: async () => ({ files: [], ...(await act()) }), no: () => ({ ...no(), files: [] }) }
    },
    vaultResolve: resolveConflict,
    vaultMergeBranch: mergeBranch,
    vaultWaitingMerge: mergeWaitsForPerson,
    vaultAbortMerge: abortMerge,
    vaultSuperposed: superpositionsLabelled,
    vaultSuperposedAll: project => superposedClashes(project, { all: true }),
    vaultSwap: swapSuperposition,
    // The word is read before anything is touched: 'Mine ' gives a choice, while 'ours' gives none
    // and settles nothing.
    vaultSettle: (project, paths, word, options) => {
      const choice = settleChoiceOf(word)
      return choice
        ? settleSuperposition(project, paths, choice, options)
        : { ok: false, error: 'kept, other, mine, theirs, both or file?' }
    },
    vaultThree: resolveThree,
    // Accepts only what `savedThoughNamed` lists, compared as whole text. If the list is
    // ['notes'], then 'notes' goes through, while 'a.txt' and 'notes/b.txt' are refused.
    vaultIgnorePath: async (project, path) => {
      const refusal = notAProject(project)
      if (refusal) return refused(refusal)
      return (await savedThoughNamed(project)).includes(path)
        ? ignorePath(project, path)
        : refused(`no save takes "${path}" any more`)
    },
    vaultIgnoreRules: async project => ({
      ...(await ignoreRulesOf(project)),
      stillSaved: notAProject(project) ? [] : await savedThoughNamed(project),
    }),
    vaultSetIgnoreRules: async (project, lines) => {
      const refusal = notAProject(project)
      // This handler answers with a question and an act, so even a plain refusal is wrapped by
      // `unasked` and not returned bare.
      if (refusal) return unasked(() => refused(refusal))
      // `??` moves on only at null or undefined, so agreed rules that are an empty list still
      // count and are not replaced by the current list.
      const before = agreedRules(project) ?? neverShareLines(project) ?? []
      // Finds the files that the old rules held back and the new ones would let through. Without
      // such files `question` is undefined, as when rules are only added.
      const files = await letThrough(project, before, rulesOfText(lines.join('\n')))
      return { question: files.length > 0 ? toShare(files) : undefined, act: () => setIgnoreRules(project, lines) }
    },
    vaultPresets: () => ({ ok: true, ignores: ignorePresets() }),
    vaultSuggestIgnore: caught(async folder => ({ ok: true, preset: await suggestIgnorePreset(folder) })),
    vaultWhoAmI: whoAmI,
    vaultMyAddresses: myAddresses,
    onPushProgress,
    // The vault reports the path and the verdict as two arguments, while the channel carries one
    // value, so they are merged.
    onPushVerdict: (tell: (told: { path: string } & PushVerdict) => void) =>
      onPushVerdict((path, verdict) => tell({ path, ...verdict })),
  }) satisfies HandlersOf<typeof savingChannels>

function toShare(files: string[]): Question {
  // Both limits apply to the names alone. The warning is added afterwards, so a long list cannot
  // cut it off.
  const { seen } = inRows(firstFew(files.map(plainLine), FILES_SHOWN), ROWS_SHOWN)
  const detail = `${seen}\n\nThe next save takes them along, and whoever opens the project gets them. If you did not just ask for this, choose Cancel.`
  return { text: 'Share files that were never shared before?', detail, yes: 'Share them' }
}

/** What is staged, and of files staged in part how many of their blocks. */
async function staged(project: string) {
  const changes = await stagedChanges(project)
  // After a failure no parts are read, `files` stays empty and the answer goes back as it came.
  // Even a failed answer has to carry `staged`, since the next line maps over it.
  const picked = changes.ok ? readParts(project) : {}
  const files = changes.staged.map(file => file.rel).filter(rel => picked[rel])
  if (files.length === 0) return changes
  // If the blocks cannot be read, the staged list is still answered, with `parts` as an empty
  // object.
  const blocks = await diffBlocks(project, files).catch(() => undefined)
  // A file with one chosen block out of two becomes ['a.txt', { picked: 1, of: 2 }]. The inner
  // `blocks` is the list of that one file and hides the outer answer.
  const counted = (blocks?.files ?? []).flatMap(({ path, blocks }) =>
    picked[path] ? [[path, { picked: picked[path].ids.length, of: blocks.length }] as const] : [],
  )
  return { ...changes, parts: Object.fromEntries(counted) }
}
