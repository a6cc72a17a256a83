/*
 * Tells how a project's copy stands: which save it is on, how that compares with the cloud, and
 * what has changed since. The action first gathers the facts from the vault, most of them at once,
 * then asks the questions that depend on those, and puts it all into one object with lines of text
 * beside it. `heldOutOf` sorts out changed files that saves leave alone, `changed` lists the
 * others, and `place` words the position. Without `--cloud` the cloud part rests on what the copy
 * already knows.
 */
import { join } from 'node:path'
import type { Command } from 'commander'
import { sameBytes } from '../../src/base/file-sha256.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import { firstFew } from '../../src/base/texts.ts'
import { NOT_IN_CLOUD } from '../../src/vault/cloud/no-cloud-words.ts'
import { type HeldOut, heldOutOfSaves, heldOutWhy } from '../../src/vault/copy/clashes/beside/held-out-of-saves.ts'
import { waitingMerge } from '../../src/vault/copy/clashes/merging/waiting-merge.ts'
import { type ShownClash, superpositionsOf } from '../../src/vault/copy/clashes/open-clashes.ts'
import { savedThoughNamed } from '../../src/vault/copy/files/saved-though-named.ts'
import { type StagedChanges, stagedChanges } from '../../src/vault/copy/saves/commit/staging-list.ts'
import { goneBackWords } from '../../src/vault/copy/standing/gone-back.ts'
import { howItStands } from '../../src/vault/copy/standing/how-it-stands.ts'
import type { Position } from '../../src/vault/engine/history-records.ts'
import { unsavableWhy } from '../../src/vault/engine/output/unsavable.ts'
import { type Freshness, projectFreshness } from '../../src/vault/history/cloud-status.ts'
import { takeObeyedWords } from '../../src/vault/history/files-programs-obey.ts'
import { unreadHistory } from '../../src/vault/history/here-else-on-vault.ts'
import { neverShareChange } from '../../src/vault/history/never-share-of-save.ts'
import { notOnThisDisk } from '../../src/vault/history/not-on-this-disk.ts'
import { olderHistoryWords } from '../../src/vault/history/older-history.ts'
import { type Outgoing, outgoing } from '../../src/vault/history/outgoing.ts'
import { vaultPosition } from '../../src/vault/history/position.ts'
import type { ChangedFile } from '../../src/vault/history/project-status.ts'
import { neverSharedNorKey } from '../../src/vault/never-share/is-never-shared.ts'
import { DOT_IGNORE } from '../../src/vault/never-share/never-share-list.ts'
import { secretWords } from '../../src/vault/never-share/private-keys.ts'
import { SUPERPOSED_FILE, tellsOfClashes } from '../../src/vault/rules/own-folders.ts'
import { answer, count, projectShown, refuse, rows, shown } from '../answer.ts'
import { noFilesWords, outsideWords, stillUnsharedWords } from '../left-out-words.ts'
import { namingProject } from '../name-project-in-advice.ts'
import { inProject } from '../project-named.ts'
import { waitingMergeWords } from '../refusal-advice.ts'
import { clashesOpenWords } from '../telling-of-clashes.ts'
import { unsentWords } from '../unsent-words.ts'

export function status(command: Command): void {
  command
    .argument('[project]')
    .option('--cloud', 'ask the cloud how the copy stands against it')
    .addHelpText('after', '\nExample:\n  quarn status plans --cloud')
    .action((project: string | undefined, { cloud }: { cloud?: true }) =>
      inProject([project], async ({ root, project: { name, unpushedAt, lastPush, remoteGoneAt } }) => {
        // All at once: people ask this so often that each engine run in a row shows.
        const [position, changes, sent, notHere, outside, unsent, { older }, freshness] = await Promise.all([
          vaultPosition(root),
          stagedChanges(root),
          outgoing(root),
          notOnThisDisk(root),
          outsideWords(root, name),
          unsentWords(root, name),
          howItStands(root, 'older'),
          cloud ? projectFreshness(root) : undefined,
        ])
        // A missing position can mean a project without saves or a history that could not be read.
        // Only in that case is the reason looked up, and a reason found ends the command before it
        // could claim that there is no save yet.
        const unread = position ? null : await unreadHistory(root)
        if (unread) return refuse(unread)
        // A merge that waits has changed files.
        const merging = changes.staged.length + changes.unstaged.length > 0 && (await waitingMerge(root))
        // The open clashes are needed before the held-out files, since a clash can release a file
        // from them.
        const { open } = superpositionsOf(root)
        // Parts `ok` from the lists, so that the object below can name it first and spread the
        // rest.
        const { ok, ...listed } = changes
        const heldOut = await heldOutOf(root, changes, open)
        // A changed list counts as new only if the next save will take it. Where the list's own
        // file is held out of saves, nothing is said of it here.
        const isListNew =
          changes.ok && changes.neverShare !== undefined && !(await heldOutOfSaves(root)).includes(DOT_IGNORE)
        const rules = isListNew ? await neverShareWords(root, name) : []
        const stillUnshared = await stillUnsharedWords(root, name)
        // Asked only when the count of unsent saves is exactly 0. A null, where nothing could be
        // counted, skips it as well.
        const olderHistory = sent.unsent === 0 ? await olderHistoryWords(root) : undefined
        const read = {
          ok,
          name,
          path: root,
          position,
          ...listed,
          heldOut,
          outgoing: sent,
          open,
          merging,
          goneBack: older,
          freshness,
        }
        // The lines follow the order in which a person needs them: where the copy is, what
        // changed, then what asks for action. Waiting saves are mentioned in the position line
        // only if the words on the older history do not already stand below it.
        answer(read, () => [
          `${projectShown(name)}  ${shown(root)}`,
          place(position, sent, unpushedAt !== undefined && !olderHistory, remoteGoneAt !== undefined, freshness),
          olderHistory,
          ...changed(changes, heldOut, { isListNew, isMerging: merging }),
          ...rules,
          stillUnshared,
          notHere,
          noFilesWords(root, name),
          outside,
          ...unsent,
          unpushedAt && lastPush?.error ? notSentWhy(lastPush.error) : undefined,
          older ? goneBackWords(name, older) : undefined,
          merging ? waitingMergeWords(name) : undefined,
          takeObeyedWords(root),
          clashesOpenWords(root, name),
        ])
      }),
    )
}

/** The changed files that saves hold out. What was edited in a version shown here is saved as that version. */
async function heldOutOf(root: string, { staged, unstaged }: StagedChanges, open: ShownClash[]): Promise<HeldOut[]> {
  // Begins with every held-out path and takes away those that will be saved after all.
  const held = new Set(await heldOutOfSaves(root))
  for (const { path, here } of open)
    if (here !== 'kept' && !sameBytes(join(root, path), join(root, here))) held.delete(path)
  // Staged and unstaged files are treated alike here, as being held out does not depend on the
  // staging list.
  const changed = [...staged, ...unstaged]
  const paths = changed.map(({ rel }) => rel).filter(path => held.has(path))
  // The engine lists a new one until the first save that finds it.
  const isNeverShared = neverSharedNorKey(root)
  // Covers only added files (`A`). They are reported beside the held paths, with a reason of their
  // own, because the held set need not contain them.
  const keys = changed.filter(({ rel, change }) => change === 'A' && isNeverShared(rel, false))
  return [
    ...(await heldOutWhy(root, paths)),
    ...keys.map(({ rel }) => ({ path: rel, why: secretWords(rel), how: 'it is never shared' })),
  ]
}

/** What a changed never-share list says now, as nobody sees it among the changed files. */
async function neverShareWords(root: string, name: string): Promise<string[]> {
  const { added, removed } = await neverShareChange(root)
  // Either half can be missing. With `a` added and `b` removed the text reads `: it names a, and
  // no longer names b`; with neither, the sentence ends without a colon.
  const parts = [
    added.length > 0 ? `names ${firstFew(added.map(shown))}` : '',
    removed.length > 0 ? `no longer names ${firstFew(removed.map(shown))}` : '',
  ].filter(Boolean)
  const changes = parts.length > 0 ? `: it ${parts.join(', and ')}` : ''
  // A name on the list does not take out what earlier saves already hold, so such files are looked
  // up separately, and the first of them serves as the example in the command shown.
  const still = await savedThoughNamed(root)
  return [
    `the never-share list has changed, which the next save tells the others${changes}`,
    ...(still.length > 0
      ? [
          `it names what earlier saves share, and later ones still do: ${firstFew(still.map(shown))}`,
          `  \`quarn ignore ${shellWord(name)} ${shellWord(still[0]!)}\` takes it out, and keeps it here`,
        ]
      : []),
  ]
}

/** Pushes that go by themselves say first that the save was made. */
function notSentWhy(error: string): string {
  // Cuts the opening up to its first colon, so `saved here, not sent: no answer` leaves `no
  // answer`. An error that begins otherwise is kept whole.
  return `the last push did not get through: ${namingProject(error.replace(/^saved here, [^:]*: /, ''))}`
}

/**
 * Builds the one line on position and cloud. `waits` and `isGone` come from the project's record,
 * `freshness` only from a call with `--cloud`.
 */
function place(
  position: Position | null,
  { published, unsent }: Outgoing,
  waits: boolean,
  isGone: boolean,
  freshness?: Freshness,
): string {
  if (!position) return 'no save yet'
  const { branchName, revisionNumber, tip, tipNumber, revision } = position
  // The copy may stand on an older save than its branch has. On save 7 of a branch whose newest is
  // 9, the line names 7 and adds 9 in brackets.
  const behind = tip !== revision ? ` (the newest save here is #${tipNumber})` : ''
  // A fresh answer from the cloud outranks the record that the project is gone, and that record
  // outranks the count of unsent saves.
  const cloud = freshness ? cloudWords(freshness) : isGone ? NOT_IN_CLOUD : sentWords(published, unsent, waits)
  // Whoever follows the cloud may have heard of newer saves, and brought none down.
  const more =
    published && !freshness && !isGone && unsent === 0 && (position.remoteNumber ?? 0) > tipNumber
      ? ', and others sent more to pull'
      : ''
  // The hint about pulling needs a known remote number above the newest save here: with 12 there
  // and 9 here it appears. An unknown number counts as 0 and so adds nothing.
  return `on ${shown(branchName)}, save #${revisionNumber}${behind}; ${cloud}${more}`
}

/** Only one's own saves are counted, and signed out nobody's are. */
function sentWords(published: boolean, unsent: number | null, waits: boolean): string {
  // The order matters: null has to be caught before the comparison, and `waits` is heard only when
  // the count is 0, where it keeps the line from saying that everything was sent.
  if (!published) return 'on this computer only'
  if (unsent === null) return 'in the cloud'
  if (unsent > 0) return `${count(unsent, 'save')} not sent yet`
  return waits ? 'in the cloud, with saves not sent yet' : 'everything was sent'
}

/**
 * The states that need no numbers return first. What is left is a copy that differs from the
 * cloud, told by its two counts.
 */
function cloudWords({ state, behind, ahead, error }: Freshness): string {
  if (state === 'local') return 'on this computer only'
  if (state === 'up-to-date') return 'the same as in the cloud'
  if (state === 'offline') return 'the cloud cannot be reached from here'
  if (state === 'failed') return error ?? 'the cloud did not answer'
  // A count of zero gives false, which the filter drops. Behind by 2 and ahead by 1 gives both
  // parts with a comma between them; behind by 2 alone gives just the first.
  const parts = [behind > 0 && `${count(behind, 'save')} to pull`, ahead > 0 && `${count(ahead, 'save')} to push`]
  return parts.filter(Boolean).join(', ')
}

/**
 * `unsavable` is split off because those files get lines of their own at the end, with the reason.
 */
function changed(
  { unsavable, ...changes }: StagedChanges,
  heldOut: HeldOut[],
  { isListNew, isMerging }: { isListNew: boolean; isMerging: boolean },
): string[] {
  // Files that only tell of clashes are not a person's own changes, and held-out ones are listed
  // further down with their reason, so both leave the ordinary list.
  const isSaved = ({ rel }: ChangedFile) => !tellsOfClashes(rel) && !heldOut.some(({ path }) => path === rel)
  const [staged, unstaged] = [changes.staged, changes.unstaged].map(files => files.filter(isSaved).map(withoutVersion))
  // The file of clashes is filtered out above, so its change is told in words instead. While a
  // merge waits, that change does not yet mean that something was settled.
  const isSettled = !isMerging && [...changes.staged, ...changes.unstaged].some(({ rel }) => rel === SUPERPOSED_FILE)
  // Since some changes were filtered out, empty lists alone do not prove that all is quiet. A
  // settled clash or a changed never-share list must also be ruled out, or the first line would
  // contradict a later one.
  const isStill = staged!.length + unstaged!.length + heldOut.length === 0 && !isSettled && !isListNew
  return [
    ...(isStill ? ['nothing has changed since that save'] : []),
    ...changedFiles(staged!, unstaged!),
    ...heldOut.map(({ path, why }) => `     ${shown(path)}  (held out of saves: ${why})`),
    ...(isSettled ? ['what was settled is in no save yet: the next one has it'] : []),
    ...unsavable.map(one => `     ${shown(one.path)}  (can't be saved: ${unsavableWhy(one)})`),
  ]
}

/** One that was a version beside its file until the clash was settled is new to a person. */
function withoutVersion({ from, ...file }: ChangedFile): ChangedFile {
  // Three cases: no earlier name leaves the file as it is, an earlier name that told of a clash is
  // dropped and the change becomes `A`, and a plain rename keeps its old name for `line` to show.
  if (from === undefined) return file
  return tellsOfClashes(from) ? { ...file, change: 'A' } : { ...file, from }
}

function changedFiles(staged: ChangedFile[], unstaged: ChangedFile[]): string[] {
  // With nothing staged, the next save takes every change, so one list without headings is enough.
  // Once something is staged, the two headings tell apart what goes and what stays.
  if (staged.length === 0) return rows(unstaged.map(line))
  return [
    'in the next save:',
    ...rows(staged.map(line)),
    ...(unstaged.length > 0 ? ['left out:', ...rows(unstaged.map(line))] : []),
  ]
}

/**
 * `runs` has three states: undefined means that the right to execute did not change, true that it
 * was gained, false that it was lost. A plain test for truth would mix up the first and the last.
 */
function line({ change, rel, from, runs }: ChangedFile): string {
  // A file that was unzipped, or came from another drive, has often lost it, and the next save takes it from everybody.
  const mark = runs === undefined ? '' : `  (${runs ? 'executable now' : 'no longer executable'})`
  // A file renamed from `a.md` to `b.md` is shown as `b.md  (was a.md)`, and the note on executing
  // comes after that if there is one.
  return `  ${change}  ${shown(rel)}${from ? `  (was ${shown(from)})` : ''}${mark}`
}
