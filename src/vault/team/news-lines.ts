import { asFields } from '../../base/json-of.ts'
import { plainLine } from '../../base/plain-text.ts'
import { shellWord } from '../../base/shell-word.ts'
import { firstFew } from '../../base/texts.ts'
import { localTime } from '../../base/times.ts'
import { agentLabel } from '../../install/agent-names.ts'
import { tellsOfClashes } from '../rules/own-folders.ts'
import type { BoardThread, EntryAuthor, PostedEntry } from './board-records.ts'

// The lines in which people at a terminal, and AI agents, read what others did. Whatever others wrote stands in one
// line and without double quotes of its own, so that nothing in it can look like the end of a quote or a next line.

const ENTRY_QUOTE_CHARS = 600
const MESSAGE_CHARS = 200
const FILES_MOST = 40
const TAGS_CHARS = 200
/** Of longer lists so many tags are named, each by so many characters. */
const TAGS_MOST = 10
const TAG_CHARS = 40
/** How many words a person's name may have without looking like a sentence. */
export const NAME_WORDS = 4
/** A name of one word, such as a file's, of which nothing reads as more than that. */
const ONE_WORD = /^[\p{L}\p{M}\p{N}\p{Emoji}/\\._@+~#&='’()[\]-]+$/u
/** What a longer name is made of: words with a capital letter, or of a script that has none, and initials. */
const PART_OF_NAME = /^(?:[\p{Lu}\p{Lt}\p{Lo}][\p{L}\p{M}\p{N}'’-]*|\p{Lu}\.)$/u
const BETWEEN = new Set('af al bin da das de del den der di do dos du el ibn la le ten ter van von y zu'.split(' '))
/** Who an AI agent works for: nobody else is called so in our lines. */
const READER = /^(?:you|your|user)$/i

const HALF_DAY_MS = 43_200_000

/** What the news of a project holds, as far as lines tell it. */
type NewsToTell = {
  saves: { number: number; message: string; by: string; ai?: unknown }[]
  files: { path: string; action: string }[]
  tags: {
    path: string
    tags: string[]
    parented?: { parents: string[]; tags: string[] }[]
    removed?: boolean
  }[]
  threads: { entries: PostedEntry[] }
  /** Saves made in this copy, which are not among these, may have changed some of the files. */
  madeHereToo?: boolean
}

type ClaimToTell = EntryAuthor & { ticket: string; mine: boolean; lapses: number }

/**
 * The lines of one answer of the since feed; with a test, only what concerns the files that pass it. `ordered` puts the
 * posts in another order.
 */
export function sinceLines(
  { saves, files, tags, threads, madeHereToo }: NewsToTell,
  isTouched?: (path: string) => boolean,
  ordered: (entries: PostedEntry[]) => PostedEntry[] = entries => entries,
): string[] {
  const passes = isTouched ?? (() => true)
  const changed = files.filter(({ path }) => passes(path) && !tellsOfClashes(path))
  const lines: string[] = []
  if (saves.length > 0 && (!isTouched || changed.length > 0)) {
    const by = madeHereToo ? 'those saves or ones made here' : 'those saves'
    const head = isTouched ? `files you touched that ${by} changed` : 'files changed'
    lines.push(
      ...saves.map(saveLine),
      ...changedFilesLine(
        head,
        changed.map(({ path, action }) => `${saidName(path)} (${said(action)})`),
      ),
    )
  }
  lines.push(...tags.filter(({ path }) => passes(path)).map(tagLine))
  const heard = ({ thread: { level, label = '' } }: PostedEntry) =>
    level === 'team' || level === 'project' || passes(label)
  return [...lines, ...ordered(threads.entries).filter(heard).map(quotedEntry)]
}

/** One entry of a board, quoted in one line. */
export function quotedEntry({ thread, entry }: PostedEntry): string {
  const text = said(entry.text)
  const cut =
    text.length > ENTRY_QUOTE_CHARS
      ? ` (cut at ${ENTRY_QUOTE_CHARS} of ${text.length} characters: \`${threadCommand(thread)}\` reads it whole)`
      : ''
  const branch = entry.branch?.name ? `, branch ${saidName(entry.branch.name)}` : ''
  const save = typeof entry.save?.number === 'number' ? ` save ${entry.save.number}` : ''
  const quote = `"${text.slice(0, ENTRY_QUOTE_CHARS)}"`
  return `- ${localTime(entry.at) || 'some day'} on ${placeOf(thread)}, ${authorWords(entry.author)}${branch}${save}: ${quote}${cut}`
}

/** The command that reads a thread whole. */
export function threadCommand({ level, key, label }: BoardThread): string {
  if (level === 'team') return 'quarn thread'
  return level === 'project' ? 'quarn thread --project' : `quarn thread --on ${shellWord(plainLine(label || key))}`
}

export function saveLine(save: NewsToTell['saves'][number]): string {
  return `- save ${save.number} by ${saveWho(save)}: "${said(save.message).slice(0, MESSAGE_CHARS)}"`
}

/** The name a save is shown with: the address behind it takes no mail, and tells nobody anything. */
function saveWho({ by, ai }: Pick<NewsToTell['saves'][number], 'by' | 'ai'>): string {
  const record = asFields(ai)
  const byAgent = record['velloran.by'] === 'agent' || record.by === 'agent'
  const name = String(by ?? '')
    .split('<', 1)[0]!
    .trim()
  return saidName(name || by, NAME_WORDS) + (byAgent ? ' (agent)' : '')
}

export function tagLine(change: NewsToTell['tags'][number]): string {
  return `- tags on ${saidName(change.path)}: ${change.removed ? 'none now' : tagWords(change)}`
}

/** A line of tags below one that names the file; other lines stay as they are. */
export function itsTagsLine(line: string, path: string): string {
  return line.replace(`- tags on ${saidName(path)}: `, '- its tags changed: ')
}

/** The tags that a file or folder has after a change. */
function tagWords({ tags, parented = [] }: NewsToTell['tags'][number]): string {
  const words = (list: string[]) => list.map(word => saidName(word)).join(', ')
  const groups = parented.map(({ parents, tags }) =>
    parents.length > 0 ? `${words(parents)} / ${words(tags)}` : words(tags),
  )
  const whole = [...(tags.length > 0 ? [words(tags)] : []), ...groups].join('; ')
  if (whole.length <= TAGS_CHARS) return whole
  const all = [...tags, ...parented.flatMap(group => group.tags)]
  return firstFew(
    all.map(word => saidName(said(word).slice(0, TAG_CHARS))),
    TAGS_MOST,
  )
}

/** "src/a.c by Ovrin #554 amber-otter-3f2 (agent, claude-code), until 14:05 unless renewed". */
export function claimLine(claim: ClaimToTell): string {
  const until = new Date(claim.lapses)
  // A time alone is taken for the next one that the clock shows: a claim for a day would end now.
  const from = until.getTime() - Date.now() < HALF_DAY_MS ? 11 : 0
  const time = localTime(claim.lapses).slice(from) || 'it lapses'
  return `${saidName(claim.ticket)} by ${holderOf(claim)}, until ${time} unless renewed`
}

export function holderOf(claim: ClaimToTell): string {
  return claim.mine ? 'you' : authorWords(claim)
}

/** Of a file that an agent edits: somebody has claimed it. */
export function claimedLine(claim: ClaimToTell): string {
  return `- it is claimed: ${claimLine(claim)}`
}

/** Of a file that an agent edits: others changed it in one of these saves, which are not here yet. */
export function changedOnVaultLine(path: string, action: string, saves: NewsToTell['saves']): string {
  const what = /^del/i.test(action) ? 'deleted' : 'changed'
  // Of several saves nothing tells which one changed the file.
  const [save, ...more] = saves
  const one = save && more.length === 0 ? ` by save ${save.number} (${saveWho(save)})` : ''
  const by = more.length > 0 ? ` by one of ${saves.length} saves` : one
  return `- ${saidName(path)} was ${what} on the vault${by}, which this copy has not synced: \`quarn pull\` before going further, or both versions are kept`
}

/** One of the two lines above, without what changes with each save of other files, and as a claim is renewed. */
export function gistOf(line: string): string {
  return line
    .replace(/ on the vault by .*(?=, which this copy has not synced: )/, ' on the vault')
    .replace(/(?<=^- it is claimed: .*), until .* unless renewed$/, '')
}

/** Of a file that an agent edits: so many other sessions do, too. */
export function alsoEditingLine(path: string, client: string, status: string, count: number): string {
  return count === 1
    ? `- another ${client} session on this machine (${status}) is editing ${saidName(path)} too`
    : `- ${count} other ${client} sessions on this machine (${status}) are editing ${saidName(path)} too`
}

/** Who wrote an entry, and what they are. */
export function authorWords({ kind, name, number, of, client, model }: EntryAuthor): string {
  if (kind !== 'agent') return `${saidName(name, NAME_WORDS) || 'someone'} (person)`
  const details = ['agent', client !== name && saidName(client), saidName(model)].filter(Boolean)
  const label = { number, of: saidName(of, NAME_WORDS), name: saidName(name, NAME_WORDS) }
  return `${agentLabel(label, 'an agent')} (${details.join(', ')})`
}

function placeOf({ level, key, label }: BoardThread): string {
  if (level === 'project') return 'the project'
  if (level === 'team') return saidName(label || key, NAME_WORDS) || 'the team'
  return `${level === 'branch' ? 'branch ' : ''}${saidName(label || key)}`
}

export function changedFilesLine(head: string, files: string[]): string[] {
  return files.length > 0 ? [`- ${head}: ${firstFew(files, FILES_MOST)}`] : []
}

/** Somebody else's words, so that they can stand in a line of ours. */
export function said(text: unknown): string {
  return plainLine(text).replaceAll('"', "'")
}

/**
 * A name that others gave: a file's, a branch's or, of more words, a person's. One that could read as words of ours
 * stands in quotes.
 */
export function saidName(name: unknown, words = 1): string {
  const text = said(name)
  return text === '' || isName(text.split(' '), words) ? text : `"${text}"`
}

function isName(parts: string[], most: number): boolean {
  if (parts.length > most || (most > 1 && parts.some(part => READER.test(part)))) return false
  return parts.length === 1
    ? ONE_WORD.test(parts[0]!)
    : parts.every(part => BETWEEN.has(part) || PART_OF_NAME.test(part))
}
