/*
 * Prints one file as a save has it, writes it to a place of choice, or lists the files of a
 * folder, a save or a link. The words are tried in turn: as a link, as a file at the save, as a
 * folder, and at last as the number of a save. Listings from the different sources share one shape
 * and end in `tellFiles`. File contents go to a terminal in a cleaned form and to a pipe byte for
 * byte.
 */
import {
  chmodSync,
  copyFileSync,
  createReadStream,
  createWriteStream,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
} from 'node:fs'
import { resolve } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { Command } from 'commander'
import { isDiskFull } from '../../src/base/files-and-folders.ts'
import { visibleText } from '../../src/base/plain-text.ts'
import { renameOver } from '../../src/base/replace-file.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import { formatBytes, MIB } from '../../src/base/sizes.ts'
import { textOfBytes } from '../../src/base/text-of-bytes.ts'
import { byText, SLASHES_AT_END } from '../../src/base/texts.ts'
import { isErasedAt } from '../../src/vault/copy/files/file-at.ts'
import { pathKinds } from '../../src/vault/copy/files/file-hashes.ts'
import { nameAt } from '../../src/vault/history/files-at-saves/file-history.ts'
import { lastSaveWith } from '../../src/vault/history/files-at-saves/file-in-save.ts'
import { saveFolder } from '../../src/vault/history/files-at-saves/stream-from-cloud.ts'
import { outgoing } from '../../src/vault/history/outgoing.ts'
import { vaultPosition } from '../../src/vault/history/position.ts'
import { revisionFileSizes } from '../../src/vault/history/save-sizes.ts'
import { viewRulesOf } from '../../src/vault/history/view-rules-file.ts'
import { isPublished } from '../../src/vault/projects/projects-file.ts'
import { previewLink } from '../../src/vault/publishing/preview-link.ts'
import { fileAtRevision, historyPage } from '../../src/vault/read-verbs.ts'
import { advise, answer, refuse, refuseCall, rows, shown } from '../answer.ts'
import { changedFiles } from '../changed-files.ts'
import { callFor, inProjectAt, ONE_SAVE, projectPaths, saveAsked, savedPath } from '../project-named.ts'

export function show(command: Command): void {
  command
    .usage('[project or link] [path] [save] [options]')
    .argument('[words...]')
    .option('-o, --output <file>', 'write it there; else to the terminal')
    .addHelpText(
      'after',
      '\nWith a folder, or without a path, it lists the files, also of a copy that holds none yet. In place of a save\ngoes a branch, or a time such as yesterday or 2027-01-31.\n\nExamples:\n  quarn show notes.txt 1 -o notes-then.txt\n  quarn show plans drawings\n  quarn show 1            all files as of save 1',
    )
    .action((words: string[], { output }: { output?: string }) => {
      if (words[0]?.includes('://')) return tellFilesOfLink(words[0], words[1])
      return inProjectAt(words, async asked => {
        const { root, rest } = asked
        if (rest.length > 2) return refuseCall(ONE_SAVE)
        // Without a path the whole project is meant, written as a dot.
        const [typed = '.'] = projectPaths(asked, rest.slice(0, 1))
        const named = rest[1]
        if (typed === '.' && !named) return tellFiles(await filesIn(root, ''))
        // Nothing more is said when no save is found; the function just ends.
        const save = await saveAsked(asked, 'show', named)
        if (!save) return
        if (typed === '.') return tellFiles(await filesThen(root, '', save))
        const path = await savedPath(asked, rest[0]!, save)
        const file = await fileAtRevision(root, path, save)
        if (!file.ok && !output) {
          // With a named save the folder is listed as of then, otherwise as it is now. An empty
          // listing is no proof of a folder, so the search goes on.
          const folder = await (named ? filesThen(root, path, save) : filesIn(root, path))
          if (folder.ok && folder.files.length > 0) return tellFiles(folder)
          // `quarn show 1` gets here when neither a file nor a folder is called `1`, so such a
          // name wins over save 1. A leading `#` is accepted as well.
          if (!named && /^#?\d+$/.test(typed)) {
            const then = await saveAsked(asked, 'show', typed)
            return then ? tellFiles(await filesThen(root, '', then)) : undefined
          }
        }
        if (!file.ok || output || command.opts<{ json?: true }>().json) {
          // Written before the answer, so a write that throws is not reported as done.
          if (file.ok && output) await writeTo(resolve(output), file.path)
          answer(
            file.ok ? file : { ...file, error: await whyNot(root, file.error, path, save, named !== undefined) },
            () => `${shown(path)} as of ${save.slice(0, 12)}: ${shown(output ?? '')}`,
          )
          // When the newest save lacks the file and no save was named, the last one that has it is
          // offered, unless its content was erased there.
          const earlier = file.ok || named ? undefined : await lastSaveWith(root, path)
          if (earlier && !(await isErasedAt(root, path, earlier.signature)))
            advise(
              `  save #${earlier.version} has it: ${callFor(asked, 'show', shellWord(rest[0]!), String(earlier.version))}`,
            )
        } else if (process.stdout.isTTY) await pipeline(piecesOf(file.path), visible, process.stdout, end)
        else await pipeline(createReadStream(file.path), process.stdout, end)
      })
    })
}

/** What is behind a link, or in one folder of it, without a copy of it. */
async function tellFilesOfLink(link: string, place = ''): Promise<void> {
  const seen = await previewLink(link)
  if (!seen.ok && seen.error.includes('HTTP 401'))
    return refuse('that link is private: sign in as somebody who may open it')
  if (!seen.ok) return tellFiles(seen)
  const folder = place.replace(SLASHES_AT_END, '')
  // The slash keeps neighbours apart: `plan` matches `plan/a.txt` but not `plans/a.txt`.
  const files = seen.leaves.filter(({ path }) => folder === '' || path.startsWith(`${folder}/`))
  if (files.length > 0 || folder === '')
    return tellFiles({ ok: true, files: files.map(leaf => ({ ...leaf, isDir: false })) })
  // A path that equals a leaf is a single file. It exists but cannot be had alone, hence the
  // different refusal below.
  if (!seen.leaves.some(({ path }) => path === folder)) return refuse(`${shown(folder)} is not behind that link`)
  refuse(`a link gives all of its files at once: \`quarn archive --remote ${shellWord(link)} -o files.zip\``)
}

type Listed = { ok: true; files: ListedFile[] } | { ok: false; error: string }
/** `here` tells of a copy's file whether it lies on this disk. */
type ListedFile = { path: string; size?: number; isDir: boolean; here?: boolean }

/** One folder of a copy: of its save as the cloud has it, whether its files are here or not. */
async function filesIn(root: string, folder: string): Promise<Listed> {
  if (isPublished(root)) {
    // The cloud's listing knows sizes and which files lie on this disk. When it fails, a whole
    // copy can fall back on its own history, while a partial one reports an error.
    const listed = await saveFolder(root, folder)
    if (listed.ok) {
      return { ok: true, files: listed.entries.map(({ rel, size, isDir, here }) => ({ path: rel, size, isDir, here })) }
    }
    if (viewRulesOf(root).mode !== 'whole') {
      // An unsent save is named as the reason in place of the listing's error, because a push is
      // what the person can do about it.
      const { unsent } = await outgoing(root)
      const error = unsent
        ? 'the cloud lists the files of a partial copy, and its newest save was not sent yet: `quarn push` first'
        : listed.error
      return { ok: false, error }
    }
  }
  // A copy without any save is an empty listing, not a failure.
  const save = (await vaultPosition(root))?.revision
  return save ? filesThen(root, folder, save) : { ok: true, files: [] }
}

/** The same as an earlier save had it: what the first save made, and what became of that since. */
async function filesThen(root: string, folder: string, save: string): Promise<Listed> {
  // Without a first row in the history, the asked save serves as its own starting point.
  const first = (await historyPage(root, 1, 1)).rows[0]?.signature ?? save
  const [made, since] = await Promise.all([revisionFileSizes(root, first), changedFiles(root, first, save)])
  if (!made.ok) return made
  if (!since.ok) return since
  // Paths to take away: deleted ones, and the old names of moved ones. If the first save made `a`
  // and `b`, then `a` was deleted and `b` became `c`, this holds `a` and `b`, and `c` remains.
  const gone = new Set(since.files.flatMap(({ path, change, from }) => (change === 'D' ? path : (from ?? []))))
  const all = new Set([...made.files, ...since.files].map(({ path }) => path).filter(path => !gone.has(path)))
  const above = folder === '' ? '' : `${folder}/`
  const inside = [...all].filter(path => path.startsWith(above)).map(path => path.slice(above.length))
  // Keeps the first part of each path, once: `drawings/x.pdf` and `drawings/y.pdf` give one folder
  // `drawings`, and `notes.txt` gives a file.
  const names = new Map(inside.map(path => [path.split('/', 1)[0]!, path.includes('/')]))
  const files = [...names].map(([name, isDir]) => ({ path: above + name, isDir }))
  // Folders come first, then names in text order. No sizes are set, so such a listing prints names
  // alone.
  return { ok: true, files: files.sort((a, b) => Number(b.isDir) - Number(a.isDir) || byText(a.path, b.path)) }
}

function tellFiles(listed: Listed): void {
  answer(listed, ({ files }) => (files.length > 0 ? rows(files.map(line)) : 'it holds no files'))
}

function line({ path, size, isDir, here }: ListedFile): string {
  // `here` is compared with false, as listings that do not know it leave it undefined and should
  // make no claim.
  const about = [!isDir && size !== undefined && formatBytes(size), here === false && 'not on this computer']
    .filter(Boolean)
    .join(', ')
  return `${shown(path)}${isDir ? '/' : ''}${about ? `  (${about})` : ''}`
}

/**
 * What lay there stays until the new text is whole, also where the disk has no room for it. A device or a pipe takes the
 * text itself: a file copied onto one that refuses it would delete it.
 */
async function writeTo(output: string, from: string): Promise<void> {
  const inPlace = () => pipeline(createReadStream(from), createWriteStream(output))
  const there = statSync(output, { throwIfNoEntry: false })
  if (there && !there.isFile()) return inPlace()
  // A link is followed to its target, so that the rename replaces the file behind it and the link
  // stays.
  const place = there ? realpathSync(output) : output
  // Beside the target, since a rename works within one file system; the process number keeps two
  // calls apart.
  const temporary = `${place}.${process.pid}.tmp`
  try {
    copyFileSync(from, temporary)
    // A replaced file keeps its mode. A new one takes that of the source plus write permission for
    // the owner: 0o444 becomes 0o644.
    chmodSync(temporary, there ? there.mode : statSync(from).mode | 0o200)
    renameOver(temporary, place)
  } catch (error) {
    // Writing in place empties the old file first, which on a full disk would lose it for nothing.
    // Other failures, such as a folder that takes no new files, get that second try.
    if (isDiskFull(error)) throw error
    await inPlace()
  } finally {
    // After a successful rename nothing is left under this name, and `force` accepts that.
    rmSync(temporary, { force: true })
  }
}

async function whyNot(root: string, error: string, path: string, save: string, named: boolean): Promise<string> {
  // Only this one error is explained further; the rest are passed on as they came.
  if (error !== 'not in that version') return error
  if ((await pathKinds(root, [path], save))?.get(path))
    return `${shown(path)} is a folder at that save: name one of its files`
  const name = await nameAt(root, path, save)
  return `${shown(path)} is not in ${named ? 'that' : 'the last'} save${name ? `, where it was called ${shown(name)}` : ''}`
}

/**
 * Keeps `pipeline` from ending the output stream, which belongs to the whole process.
 */
const end = { end: false }
/**
 * Up to this size a file is read at once, so its encoding can be judged by all its bytes. A larger
 * one is streamed as UTF-8 and does not fill the memory.
 */
const WHOLE_MOST = 8 * MIB

/** A text, also one of an older encoding, which only shows in the whole. */
const piecesOf = (file: string): Readable =>
  statSync(file).size > WHOLE_MOST ? createReadStream(file, 'utf8') : Readable.from([textOfBytes(readFileSync(file))])

/** What other people wrote may steer a terminal. A line's end may come in two pieces. */
async function* visible(pieces: AsyncIterable<string>): AsyncIterable<string> {
  let held = ''
  for await (const piece of pieces) {
    const text = held + piece
    // A carriage return at the end of a piece waits for the next one: `one\r` and `\ntwo` are
    // passed on as `one` and `\r\ntwo`, so the line's end is seen as a whole.
    held = text.endsWith('\r') ? '\r' : ''
    yield visibleText(text.slice(0, text.length - held.length))
  }
  // Gives out a carriage return that ended the text, with no further piece to join.
  yield visibleText(held)
}
