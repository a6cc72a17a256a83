/*
 * Lists tagged files and counts words over a whole project or below one folder. read takes one
 * branch by the options and prints its result; with no option and no folder it counts each word.
 * When it is done, the command tells of tag changes that still wait on this computer and of words
 * that were refused.
 */
import { join } from 'node:path'
import type { Command } from 'commander'
import { statAt } from '../../src/base/files-and-folders.ts'
import { shellWord } from '../../src/base/shell-word.ts'
import {
  filterProjectTags,
  projectHiddenTags,
  projectParentCounts,
  projectTagCounts,
  projectTagMarks,
  refreshProjectTags,
  sendWaitingTags,
} from '../../src/vault/index.ts'
import { lastPushOf } from '../../src/vault/projects/push-records.ts'
import type { TagQuery } from '../../src/vault/tags/find-tagged-files.ts'
import type { TagCount } from '../../src/vault/tags/read-tags.ts'
import { takeRefusedWords } from '../../src/vault/tags/refused-tags.ts'
import { pendingTagCalls } from '../../src/vault/tags/tag-outbox.ts'
import { advise, answer, asItStood, count, refuseCall, shown } from '../answer.ts'
import { listOption } from '../option-values.ts'
import { type Asked, callFor, inProjectAt, projectPaths } from '../project-named.ts'
import { tagWords } from './tag.ts'

/**
 * The prefix is no option: it comes from the folder among the typed words and is added when the
 * query is built.
 */
type Options = Omit<TagQuery, 'prefix'> & {
  fresh?: true
  marks?: true
  byParent?: true
  hidden?: true
  send?: true
}

/**
 * These fields do two things: one of them being set turns the command into a search, and queryIn
 * copies them into the query. A filter that is missing here would have no effect.
 */
const QUERY = ['all', 'any', 'none', 'under', 'parents', 'notParents', 'name'] as const

export function tags(command: Command): void {
  command
    .usage('[project] [folder] [options]')
    .argument('[words...]')
    .option('--all <words>', 'files and folders that have all of these', listOption)
    .option('--any <words>', 'that have any of these', listOption)
    .option('--none <words>', 'that have none of these', listOption)
    .option('--under <words>', 'files in folders that have any of these', listOption)
    .option('--parents <words>', 'only words filed under these', listOption)
    .option('--not-parents <words>', 'without anything filed under these', listOption)
    .option('--name <text>', 'only paths with this in their name')
    .option('--marks', 'everything that is tagged')
    .option('--by-parent', 'the words by what they are filed under')
    .option('--hidden', 'what was taken off or has ended')
    .option('--fresh', 'ask the vault first, however young the last answer is')
    .option('--send', 'send the changes that wait for the vault')
    .addHelpText(
      'after',
      '\nExamples:\n  quarn tags                     every word, the most used first\n  quarn tags docs --all draft --none done',
    )
    .action((words: string[], options: Options) =>
      inProjectAt(words, async asked => {
        // Runs before the waiting changes are counted, so that after --send only those still left
        // are mentioned.
        await read(asked, options)
        const waiting = pendingTagCalls(asked.root)
        // The push is named before --send only if lastPushOf gives a time for something unsent;
        // with null, --send is suggested alone.
        if (waiting > 0) {
          // Words on new files go behind these.
          const first = lastPushOf(asked.root).unsentSince === null ? '' : `\`${callFor(asked, 'push')}\`, and then `
          const wait = waiting === 1 ? 'waits' : 'wait'
          advise(
            `${count(waiting, 'change')} of tags ${wait} to be sent: ${first}\`${callFor(asked, 'tags', '--send')}\` tries now`,
          )
        }
        // Outside the condition, since words can have been refused while nothing waits any more.
        advise(takeRefusedWords(asked.root))
      }),
    )
}

/**
 * The branches exclude each other in this order, so --send with --hidden only sends. --fresh is no
 * branch: it refreshes first, and whatever was asked follows.
 */
async function read(asked: Asked, options: Options): Promise<void> {
  const { root, rest } = asked
  // Without typed words the place is undefined, which searches the whole project just as a dot
  // does.
  const [place, ...more] = projectPaths(asked, rest)
  // A dot is the project.
  const prefix = place === '.' ? undefined : place
  if (more.length > 0) return refuseCall('one folder at a time')
  if (options.fresh) await refreshProjectTags(root)
  if (options.send) {
    // What is left goes before what was sent: with 3 sent and 2 left, only the 2 are told.
    answer(await sendWaitingTags(root), ({ sent, left }) => [
      left > 0 ? `${count(left, 'change')} still to be sent` : `${count(sent, 'change')} sent`,
    ])
  } else if (options.hidden) {
    // A hidden entry has the shape of a filed group, so it is passed as the only one, with no
    // plain words, to get its parents and end printed.
    answer(await projectHiddenTags(root), ({ hidden, offline }) => [
      asItStood(offline),
      ...hidden.map(group => `${shown(group.path)}: ${tagWords({ tags: [], parented: [group] })}`),
    ])
  } else if (options.marks) {
    // Folders come first and get a slash after their path, which sets them apart from files.
    answer(await projectTagMarks(root), ({ files, folders, offline }) => [
      asItStood(offline),
      ...folders.map(folder => `${shown(folder.path)}/: ${tagWords(folder)}`),
      ...files.map(file => `${shown(file.path)}: ${tagWords(file)}`),
    ])
  } else if (options.byParent) {
    // Each parent heads its own words, indented by two blanks; words filed under nothing follow
    // without a heading.
    answer(await projectParentCounts(root), ({ parents, bare, offline }) => [
      asItStood(offline),
      ...parents.flatMap(({ parent, tags }) => [`${shown(parent)}:`, ...tags.map(tag => `  ${countLine(tag)}`)]),
      ...bare.map(countLine),
    ])
  } else if (prefix !== undefined || QUERY.some(field => options[field] !== undefined)) {
    // A folder alone is enough for a search, and then the query holds the prefix only.
    const query: TagQuery = { ...queryIn(options), ...(prefix && { prefix }) }
    answer(await filterProjectTags(root, query), ({ answer: found, offline }) => [
      asItStood(offline),
      ...found.folders.map(folder => `${shown(folder.path)}/: ${tagWords(folder)}`),
      ...found.files.map(file => `${shown(file.path)}${tagWords(file) && `: ${tagWords(file)}`}`),
      found.files.length + found.folders.length === 0 ? nothingWords(asked, prefix) : undefined,
    ])
  } else {
    answer(await projectTagCounts(root), ({ tags, offline }) => [
      asItStood(offline),
      ...tags.map(countLine),
      tags.length === 0 ? 'nothing is tagged: `quarn tag <path> -a <word>` does it' : undefined,
    ])
  }
}

/** A word without its option reads as a folder. */
function nothingWords(asked: Asked, prefix: string | undefined): string {
  if (!prefix) return 'nothing'
  const place = statAt(join(asked.root, prefix))
  // The hint repeats the word as typed, not the resolved path, since it may have been meant as a
  // tag.
  const typed = shellWord(asked.rest[0]!)
  if (place?.isFile()) return `${shown(prefix)} is a file: ${callFor(asked, 'tag', typed)} tells its words`
  if (place) return 'nothing'
  // Nothing lies at that place, so the word was perhaps a tag: "quarn tags draft" without a folder
  // draft suggests --all draft.
  return `nothing is tagged below ${shown(prefix)}; by a word: ${callFor(asked, 'tags', '--all', typed)}`
}

function queryIn(options: Options): TagQuery {
  // Fields that are undefined are left out altogether, so the query holds no key without a value.
  return Object.fromEntries(QUERY.flatMap(field => (options[field] === undefined ? [] : [[field, options[field]]])))
}

function countLine({ tag, files, folders }: TagCount): string {
  // A zero yields false and is filtered out, so a word on two files and no folder mentions only
  // the files.
  const on = [files > 0 && count(files, 'file'), folders > 0 && count(folders, 'folder')].filter(Boolean)
  return `${shown(tag)}  (${on.join(', ')})`
}
