import { signal } from '@preact/signals'
import { makerWord } from '../../src/base/author-line.ts'
import { type Claim, type Entry, type Save, velloran } from './bridge.ts'

/** The name in an author line such as "Ben Ode <ben@example.org>". */
export function nameIn(author: string | undefined): string {
  return (author ?? '').split('<', 1)[0]!.trim() || 'somebody'
}

export type Made = Partial<Pick<Save, 'author' | 'by' | 'agent' | 'agentName'>>

/** "Ben", "Ben's AI agent maple-viper" or "Ben's action sort" */
export function makerOf({ author, by, agent, agentName }: Made): string {
  const name = nameIn(author)
  const action = agent?.split(/^action:/)[1]
  if (action) return `${name}'s action ${action}`
  return by === 'agent' ? agentOf(agentName, name) : name
}

/** "maple-viper" of "maple-viper-83a": the mark is that of its session, and the rest that of its computer. */
const lastingName = (agent: string): string => agent.replace(/^([a-z]+-[a-z]+)-[0-9a-f]{3}$/, '$1')

/** What an AI agent calls itself says neither what nor whose it is. */
export function agentOf(name = '', whose?: string): string {
  const plain = lastingName(name)
  const article = plain ? 'the' : 'an'
  return [whose === 'you' ? 'your' : whose ? `${whose}'s` : article, 'AI agent', plain].filter(Boolean).join(' ')
}

/** Who wrote a post. */
export function nameOfAuthor(entry: Entry): string {
  const { kind, name = '', of } = entry.author
  if (kind === 'agent') return capital(agentOf(name, of))
  return isMyPost(entry) ? 'You' : name.split('<', 1)[0]!.trim() || 'Somebody'
}

/** The cloud knows whose a post is; of one that has just come only its author's name is known. */
export function isMyPost({ author: { kind, name }, mine }: Entry): boolean {
  return mine ?? (kind === 'person' && isMe(nameIn(name)))
}

/** Who is on a file. */
export const nameOfClaim = ({ kind, name, mine, of }: Claim): string => {
  if (mine) return 'You'
  return kind === 'agent' ? capital(agentOf(name, of)) : (name ?? 'Somebody')
}

/**
 * A name, or the word of somebody's that file names have in its place: "ben-1e03" for Ben Ode, if his saves are among those
 * of the `authors`. Its mark only tells people of one name apart. Where one person made both versions, these are called after
 * their lines, or have the mark of a save behind the word, which says nothing to people.
 */
export function called(label: string, all: string[] = [label], authors: Iterable<string> = []): string {
  const lines = [...authors]
  const nameFor = (word: string) => {
    const line = lines.find(author => makerWord(author) === word)
    return line ? nameIn(line) : capital(word.replace(/-[0-9a-f]{4}$/, ''))
  }
  const word = personIn(label)
  const name = nameFor(word)
  if (name === 'Main') return 'the main line'
  return all.some(other => personIn(other) !== word && nameFor(personIn(other)) === name) ? capital(word) : name
}

/** "ben-1e03" in "ben-1e03 #12" */
export const personIn = (label: string): string => label.split(' #', 1)[0]!

/** Who made these saves. Somebody's agents and actions go without saying where they made some themselves. */
export function authorsOf(saves: readonly Made[]): string {
  const makers = new Set(saves.map(makerOf))
  return listed(
    saves.map(save => [nameIn(save.author), makerOf(save)].find(name => makers.has(name))!),
    'people',
  )
}

/** "Ben", "Ben and Iva", "Ben, Iva and Tom". More than three are only counted where `many` says what they are: "5 people". */
export function listed(names: string[], many?: 'people' | 'files'): string {
  const all = [...new Set(names)]
  if (many && all.length > 3) return `${all.length} ${many}`
  return all.length < 2 ? (all[0] ?? '') : `${all.slice(0, -1).join(', ')} and ${all.at(-1)}`
}

export const capital = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)

/** What somebody wrote, for a line of ours: between these two signs, Arabic and Hebrew keep their order. */
export const inOwnOrder = (written: string): string => written && `\u2068${written}\u2069`

/** The name in the person's saves. */
const me = signal('')

export async function refreshMe(): Promise<void> {
  const line = await velloran.vaultWhoAmI()
  me.value = line.split('<', 1)[0]!.trim().toLowerCase()
}

export const isMe = (name: string): boolean => me.value !== '' && name.trim().toLowerCase() === me.value

/** Whether a word in a clash is the person's: it may have their first name alone, or more after it. */
export function isMyWord(label: string): boolean {
  const [first = ''] = me.value.split(' ')
  return first !== '' && label.toLowerCase().startsWith(first)
}
