/*
 * Reads and changes the words on files and folders, on saves, on each save to come, and the
 * colours of words. work picks one of these by the options, in a fixed order, and what remains
 * concerns paths: they are expanded first, then either told through tellTags or changed through
 * setProjectTags. After a change, the paths that the vault did not find are split into mistyped
 * names and files that exist here but could not be tagged, which decides whether the command
 * refuses or answers. tagWords is the common way to print words with what they are filed under.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Command } from 'commander'
import { shellWord } from '../../src/base/shell-word.ts'
import { localTime } from '../../src/base/times.ts'
import {
  expandTagTargets,
  pathTags,
  projectSaveTags,
  projectStickyTags,
  projectTagColour,
  setProjectTags,
} from '../../src/vault/index.ts'
import { normalTag } from '../../src/vault/rules/tag-word.ts'
import { isPast } from '../../src/vault/tags/live-tags.ts'
import type { PathTags } from '../../src/vault/tags/read-tags.ts'
import { missingBy } from '../../src/vault/tags/refused-tags.ts'
import type { StickyTag } from '../../src/vault/tags/sticky-tags.ts'
import type { ParentedTags, TagItem } from '../../src/vault/tags/tag-records.ts'
import { advise, answer, asItStood, count, refuse, refuseCall, shown } from '../answer.ts'
import { listOption } from '../option-values.ts'
import { isKnown } from '../path-named.ts'
import { type Asked, callFor, inProjectAt, projectPaths } from '../project-named.ts'

type Options = {
  add?: string[]
  remove?: string[]
  set?: string[]
  clear?: true
  parents?: string[]
  anyParent?: true
  expires?: string
  save?: string[]
  /**
   * It is true when --sticky comes without words, which only asks what is set.
   */
  sticky?: string[] | true
  colour?: string
  parentColour?: string
}

export function tag(command: Command): void {
  command
    .usage('[project] <path...> [options]')
    .argument('[words...]')
    .option('-a, --add <words>', 'put these words on', listOption)
    .option('-r, --remove <words>', 'take these words off', listOption)
    .option('--set <key:value>', "put on one value of a key, and take the key's other values off", listOption)
    .option('--clear', 'take every word off')
    .option('--parents <words>', 'file the words under these', listOption)
    .option('--any-parent', 'take the words off under whatever they are filed')
    .option('--expires <time>', 'the words go by themselves after this long, such as 8h or 2d')
    .option('--save <save>', 'tag a save, by its number or id, in place of files', listOption)
    .option('--sticky [words]', 'put these words on every save made here from now on; "off" ends it', listOption)
    .option('--colour <word=colour>', 'give a word its colour, such as draft=#22c55e; "none" takes it away')
    .option('--parent-colour <word=colour>', 'the same for a word that others are filed under')
    .addHelpText(
      'after',
      '\nExamples:\n  quarn tag notes.txt                     tells its words\n  quarn tag "docs/*.md" -a draft,urgent\n  quarn tag notes.txt --set status:done\n  quarn tag --save 1 -a released',
    )
    .action((words: string[], options: Options) => inProjectAt(words, asked => work(asked, options)))
}

/**
 * The order of these checks is the precedence: a colour goes before --sticky, and that before
 * --save. With --save 1 and --colour draft=red together, only the colour is set.
 */
async function work(asked: Asked, options: Options): Promise<void> {
  const { root, rest } = asked
  if (options.colour ?? options.parentColour) return colourWord(root, options)
  if (options.sticky) return stickyWords(root, options)
  if (options.save) return tagSaves(root, options)
  if (rest.length === 0) return refuseCall('tag what? Give a file or folder, or a save with --save')
  // Without this stop, --clear would go on with an empty list of parents, though the person meant
  // to narrow it down.
  if (options.clear && options.parents?.length === 0)
    return refuseCall('the words under which --parents? It names none')
  const places = projectPaths(asked, rest)
  if (places.includes('.'))
    return refuse("a project has no words itself: its files and folders do, all of them as '**'")
  // Names that match nothing end the command only if no other name matched. Otherwise they are
  // kept and told at the very end.
  const { paths, unmatched } = await expandTagTargets(root, places)
  if (paths.length === 0) return refuse(`nothing here is named ${unmatched.map(shown).join(', ')}`)
  // Options such as --parents or --expires change nothing by themselves, so the words are just
  // told.
  if (!changes(options)) {
    const [path] = paths
    // Asked only for a single path. It may be gone from the disk and still be known to the
    // project, so both have to fail before the name is refused.
    if (paths.length === 1 && !existsSync(join(root, path!)) && !(await isKnown(root, path!))) {
      refuse(`nothing here is named ${shown(path!)}`)
      return advise(
        `  to put a word on a save: ${callFor(asked, 'tag', '--save', '<number>', '--add', shellWord(rest[0]!))}`,
      )
    }
    await tellTags(root, paths)
    return advise(wordHint(asked))
  }
  const { add = [], remove = [] } = options
  // The options go along whole, which is how --set, --clear, --parents, --expires and --any-parent
  // get there.
  const set = await setProjectTags(root, paths, add, remove, options)
  // The cloud does not know a mistyped name either.
  const mistyped = set.ok ? set.missing.filter(path => !existsSync(join(root, path))) : []
  const nowhere = [...unmatched, ...mistyped].map(shown).join(', ')
  // At least one path is left at this point, so an empty mistyped list, as after a failed call,
  // cannot pass for "all mistyped".
  if (mistyped.length === paths.length) return refuse(`nothing here is named ${nowhere}`)
  // Missing on the vault but present on the disk. For paths a, b and c with a and b missing and
  // only b on the disk, a is mistyped and b unsent; c was tagged, so the answer is a normal one
  // that names b as not tagged.
  const unsent = set.ok ? set.missing.filter(path => !mistyped.includes(path)) : []
  // missingBy groups the paths by reason, which gives one line for each reason, not for each file.
  const notTagged = Array.from(
    missingBy(root, unsent),
    ([why, paths]) => `${why}, so not tagged: ${paths.map(shown).join(', ')}`,
  )
  // Not one path was tagged, and at least one of them exists here: that is a refusal, not an
  // answer with "nothing to change".
  if (set.ok && unsent.length > 0 && set.missing.length === paths.length) {
    refuse(notTagged.join('\n'))
    advise(set.note)
  } else {
    answer(set, ({ changed, renewed = 0, queued, note }) => [
      queued
        ? undefined
        : `${changed > 0 ? `tags changed on ${count(changed, 'path')}` : 'nothing to change'}${renewed > 0 ? `, ${renewed} renewed` : ''}`,
      ...notTagged,
      note,
    ])
  }
  // With --any-parent the filed words were meant as well, so the hint would be pointless.
  if (set.ok && !options.anyParent) advise(filedHint(set.items, remove))
  if (nowhere !== '') advise(`nothing here is named ${nowhere}`)
}

/** Words that AI agents put on are filed under what these are, and stay when the plain word is taken off. */
function filedHint(items: TagItem[], removed: string[]): string[] {
  // The typed words are normalised the way tags are, or a differently written one would not match
  // the stored tag.
  const words = new Set(removed.map(normalTag))
  // Groups without parents are plain words with an end, and past ones no longer count; neither
  // needs --any-parent.
  const left = items.flatMap(({ parented = [] }) =>
    parented.filter(group => group.parents.length > 0 && !isPast(group, Date.now())),
  )
  const hints = left.flatMap(({ parents, tags }) =>
    tags
      .filter(tag => words.has(tag))
      .map(tag => `  ${shown(tag)} is filed under ${parents.map(shown).join(' / ')}: --any-parent takes it off`),
  )
  // Several files often carry the same filed word; the set turns their equal hints into one line.
  return [...new Set(hints)]
}

/** A word behind the file is mostly meant to be put on it. */
function wordHint(asked: Asked): string | undefined {
  const [path = '', ...words] = asked.rest
  // No hint if a later word names something on the disk, or looks like a path by a dot or slash.
  // For "notes.txt draft urgent", with neither of the last two on the disk, the hint offers --add
  // draft,urgent.
  const arePaths = projectPaths(asked, words).some(place => existsSync(join(asked.root, place)))
  if (words.length === 0 || arePaths || words.some(word => /[./\\]/.test(word))) return undefined
  return `  words go on with --add: ${callFor(asked, 'tag', shellWord(path), '--add', shellWord(words.join(',')))}`
}

function changes({ add, remove, set, clear }: Options): boolean {
  // An empty list is truthy, so an option given without usable words still counts as a change.
  return !!(add ?? remove ?? set ?? clear)
}

async function tellTags(root: string, paths: string[]): Promise<void> {
  const found: (PathTags & { path: string; offline?: Parameters<typeof asItStood>[0] })[] = []
  for (const path of paths) {
    const read = await pathTags(root, path)
    // The first path that cannot be read ends the telling, and its failure is the whole answer;
    // what was found before is dropped.
    if (!read.ok) return answer(read, () => [])
    const { ok, ...tags } = read
    found.push({ path, ...tags })
  }
  // One path gives a flat result, several go into a list under paths. The offline note is taken
  // from the first read alone and stands once above them all.
  answer({ ok: true, ...(found.length === 1 ? found[0] : { paths: found }) }, () => [
    asItStood(found[0]?.offline),
    ...found.map(one => `${shown(one.path)}: ${tagWords(one) || 'no words'}`),
  ])
}

/** The words of something tagged: "draft, status:done; ai / claude-code: reviewed (until 31 Jan 2027)". */
export function tagWords({ tags, parented = [] }: { tags: string[]; parented?: ParentedTags[] }): string {
  const groups = parented.map(({ parents, tags, expires }) => {
    const until = expires === undefined ? '' : ` (until ${localTime(expires)})`
    const filed = parents.length > 0 ? `${parents.map(shown).join(' / ')}: ` : ''
    return `${filed}${tags.map(shown).join(', ')}${until}`
  })
  // The plain part is left out when empty, so a tag filed under "ai" reads "ai: reviewed" with no
  // leading semicolon. With no words at all the result is empty, which callers use to print
  // something else.
  return [...(tags.length > 0 ? [tags.map(shown).join(', ')] : []), ...groups].join('; ')
}

async function tagSaves(root: string, options: Options): Promise<void> {
  const { add = [], remove = [], save = [], parents, expires } = options
  // For saves only --add and --remove name words, so one of them has to be there.
  if (add.length + remove.length === 0)
    return refuseCall('with which words? --add puts them on, --remove takes them off')
  // Options that were not given are left out as keys instead of being passed as undefined.
  const given = { ...(parents && { parents }), ...(expires !== undefined && { expires }) }
  // A queued change has reached no save yet, so no number of tagged saves is told then.
  answer(await projectSaveTags(root, save, add, remove, given), ({ tagged, missing, queued }) => [
    queued
      ? 'the vault could not be reached: the change waits on this computer, and lands when it can'
      : `${count(tagged.length, 'save')} tagged`,
    missing.length > 0 ? `not on the vault yet: ${missing.map(id => id.slice(0, 12)).join(', ')}` : undefined,
  ])
}

function stickyWords(root: string, { sticky, parents }: Options): void {
  const words = sticky === true ? [] : (sticky ?? [])
  // Only "off" alone ends it; "off,draft" has two words and sets both.
  const isOff = words.length === 1 && words[0] === 'off'
  // Undefined makes the call a mere question, with the present words as its answer.
  const change = isOff ? 'off' : words.length > 0 ? { words, ...(parents && { parents }) } : undefined
  answer(projectStickyTags(root, change), ({ sticky }) =>
    sticky.length > 0 ? `every save made here gets: ${sticky.map(stickyWord).join(', ')}` : 'no words for every save',
  )
}

function stickyWord({ word, parents }: StickyTag): string {
  return parents.length > 0 ? `${parents.join(' / ')}: ${word}` : word
}

async function colourWord(root: string, { colour, parentColour }: Options): Promise<void> {
  // The first group is greedy, so the split is at the last equals sign: "a=b=#22c55e" gives the
  // word "a=b". Both sides need a character; "draft=" does not match, leaves the word empty and is
  // refused.
  const [, word = '', value = ''] = /^(.+)[=](.+)$/s.exec(colour ?? parentColour ?? '') ?? []
  if (word === '') return refuseCall('which colour for which word? Write it as draft=#22c55e')
  // When both colour options are given, --colour is the one that counts, here as in the line that
  // picks the text.
  const target = colour === undefined ? { parent: word } : { tag: word }
  const given = await projectTagColour(root, target, value === 'none' ? null : value)
  answer(given, ({ colour }) => `${shown(word)} ${colour ? `is ${colour}` : 'has no colour of its own'}`)
}
