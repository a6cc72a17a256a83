import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { shellWord } from '../src/base/shell-word.ts'
import { firstFew } from '../src/base/texts.ts'
import { savedHashes } from '../src/vault/copy/files/file-hashes.ts'
import { howItStands } from '../src/vault/copy/standing/how-it-stands.ts'
import { type Unsavable, unsavableWhy } from '../src/vault/engine/output/unsavable.ts'
import { hasDot } from '../src/vault/engine/vault-paths.ts'
import { takeObeyedWords } from '../src/vault/history/files-programs-obey.ts'
import { viewRulesOf, viewVerdict } from '../src/vault/history/view-rules-file.ts'
import { droppedNeverShare, newRulesWords } from '../src/vault/never-share/keep-never-share.ts'
import { neverShareLines } from '../src/vault/never-share/never-share-list.ts'
import { stillUnshared } from '../src/vault/never-share/still-unshared.ts'
import { filledFolders } from '../src/vault/projects/project-links.ts'
import { advise, shown } from './answer.ts'

/** Names the files that exist only in a partial copy and that its saves leave out, as it does not keep their place. */
export async function outsideWords(root: string, name: string): Promise<string | undefined> {
  const { outside } = await howItStands(root, 'outside')
  const [first] = outside
  if (first === undefined) return undefined
  return `in no save, as this copy keeps only a part of the project: ${firstFew(outside.map(shown))} (\`quarn sparse-checkout ${shellWord(name)} add ${shellWord(first)}\` has it saved)`
}

/** Tells of a copy that has only its history yet, as after a clone that was cut short before the folders it was to bring. */
export function noFilesWords(root: string, name: string): string | undefined {
  const { mode, paths } = viewRulesOf(root)
  if (mode !== 'keep' || paths.length > 0) return undefined
  return `none of its files are here: \`quarn pull ${shellWord(name)} --all\` brings them`
}

/** Names what no save can hold, beside a save that was made. */
export function unsavableWords(unsavable: Unsavable[] = []): string | undefined {
  if (unsavable.length === 0) return undefined
  const named = unsavable.map(one => `${shown(one.path)} (${unsavableWhy(one)})`)
  return `left out, since no save can hold it: ${firstFew(named)}`
}

/** Names the folders that other projects fill: an archive or a bundle of this one holds nothing of them. */
export async function filledLeftOutWords(root: string): Promise<string | undefined> {
  const filled = await filledFolders(root)
  return filled.length === 0 ? undefined : `filled from other projects, so not in it: ${firstFew(filled.map(shown))}`
}

/** Names the files of a save that nobody can bring back, or not to this disk. */
export function notTakenWords({ erased = [], noRoom = [] }: { erased?: string[]; noRoom?: string[] }): string[] {
  return [
    ...(erased.length > 0 ? [`erased from the history, so left as it is here: ${firstFew(erased.map(shown))}`] : []),
    ...(noRoom.length > 0
      ? [
          `not as at that save, since this disk can't hold ${noRoom.length > 1 ? 'them' : 'it'}: ${firstFew(noRoom.map(shown))}`,
        ]
      : []),
  ]
}

/** Names what others' saves, an older list in the folder, or the end of a link would have opened to the next save. */
export async function stillUnsharedWords(root: string, name: string): Promise<string | undefined> {
  const held = stillUnshared(root).filter(path => existsSync(join(root, path)))
  // A file that was saved before its rule is in every save. Where others share one of that name, this copy leaves theirs out.
  const files = held.filter(path => !path.endsWith('/'))
  const saved = files.length > 0 ? await savedHashes(root, undefined, files) : undefined
  const opened = held.filter(path => !saved?.has(path) || !viewVerdict(root, path).inView)
  const [first] = opened
  if (first === undefined) return undefined
  return `in no save until you save it by name: ${firstFew(opened.map(shown))} (\`quarn commit ${shellWord(name)} ${shellWord(first)}\`)`
}

/**
 * Does what may bring other people's changes, and tells what they took off the never-share list, as saves may hold it now, and
 * which of them programs obey.
 */
export async function tellingOfRules<T>(root: string, work: () => Promise<T>): Promise<T> {
  const before = neverShareLines(root)
  const done = await work()
  // A copy that was deleted takes its list along.
  if (!existsSync(root)) return done
  // The list is gone with all else where the drive was taken out.
  const dropped = hasDot(root) ? droppedNeverShare(root, before) : []
  if (dropped.length > 0) advise(`no longer on the never-share list: ${dropped.map(shown).join(', ')}`)
  advise(newRulesWords(root, before))
  advise(takeObeyedWords(root))
  return done
}

/** Which lines of the never-share list stayed, although the save that was brought here lacks them. */
export function keptWords({ keptNeverShare = [] }: { keptNeverShare?: string[] }): string | undefined {
  return keptNeverShare.length > 0
    ? `still never shared, though that save shares it: ${keptNeverShare.join(', ')}`
    : undefined
}
