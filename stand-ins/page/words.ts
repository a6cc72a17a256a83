import { computed } from '@preact/signals'
import type { Save } from './bridge.ts'
import { minute } from './state/minute.ts'

/**
 * Whether a name has these letters in it, be they large or small. Some systems store "é" as two signs, "e" and its mark, and
 * whoever types "e" may mean either letter.
 */
export function has(name: string, letters: string): boolean {
  const plain = (text: string) => text.normalize().toLowerCase()
  const [whole, sought] = [plain(name), plain(letters.trim())]
  return whole.includes(sought) || withoutMarks(whole).includes(sought)
}

const withoutMarks = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '')

/** "3 saves", "1 save", "12,408 files". */
export function count(many: number, word: string): string {
  return `${many.toLocaleString('en')} ${word}${many === 1 ? '' : 's'}`
}

/** "1.9 MB" */
export function size(bytes: number | undefined): string {
  if (bytes === undefined || bytes < 0) return ''
  if (bytes < 1000) return count(bytes, 'byte')
  const step = Math.min(4, Math.floor(Math.log10(bytes) / 3))
  const amount = bytes / 1000 ** step
  return `${amount.toFixed(amount < 10 && step > 1 ? 1 : 0)} ${['', 'kB', 'MB', 'GB', 'TB'][step]}`
}

const DAY = 86_400_000

/** This moment. Where it is read, it goes on with the minutes. */
export function present(): number {
  void minute.value
  return Date.now()
}

const timeZone = computed(() => {
  void minute.value
  return new Intl.DateTimeFormat().resolvedOptions().timeZone
})
const format = (options: Intl.DateTimeFormatOptions) => {
  const formatter = computed(() => new Intl.DateTimeFormat('en-GB', { ...options, timeZone: timeZone.value }))
  return (time: number) => formatter.value.format(time)
}
export const clock = format({ hour: '2-digit', minute: '2-digit' })
const weekday = format({ weekday: 'short' })
const longWeekday = format({ weekday: 'long' })
export const shortDay = format({ day: 'numeric', month: 'short' })
const withYear = format({ day: 'numeric', month: 'short', year: 'numeric' })
export const month = format({ month: 'long' })
export const year = format({ year: 'numeric' })
export const longDay = format({ weekday: 'short', day: 'numeric', month: 'long' })

/** How many midnights ago it was. */
function daysAgo(time: number, now: number): number {
  return Math.round((new Date(now).setHours(0, 0, 0, 0) - new Date(time).setHours(0, 0, 0, 0)) / DAY)
}

/** "3 Dec", as short as it can be told from other days. */
export function day(time: number, now = present()): string {
  const ago = daysAgo(time, now)
  if (ago === 0) return 'today'
  if (ago === 1) return 'yesterday'
  return new Date(time).getFullYear() === new Date(now).getFullYear() || Math.abs(ago) < 180
    ? shortDay(time)
    : withYear(time)
}

/** "14:02" for today, else "3 Dec". */
export const dayOrClock = (time: number, now = present()): string =>
  daysAgo(time, now) === 0 ? clock(time) : day(time, now)

/** "14:02", "yesterday 17:40", "Wed 10:12", "3 Dec" */
export function when(time: number, now = present()): string {
  const ago = daysAgo(time, now)
  if (ago === 0) return clock(time)
  if (ago === 1) return `yesterday ${clock(time)}`
  return ago > 0 && ago < 7 ? `${weekday(time)} ${clock(time)}` : day(time, now)
}

/** "5 minutes ago", "yesterday", "on Monday", "on 3 Dec" */
export function since(time: number, now = present()): string {
  const minutes = Math.max(0, Math.round((now - time) / 60_000))
  const ago = daysAgo(time, now)
  if (minutes < 2) return 'just now'
  if (minutes < 60) return `${minutes} minutes ago`
  if (ago === 0) return `at ${clock(time)}`
  if (ago === 1) return 'yesterday'
  return `on ${ago < 7 ? longWeekday(time) : day(time, now)}`
}

/** The name in an author line such as "Ben Ode <ben@example.org>". */
export function nameIn(author: string | undefined): string {
  return (author ?? '').split('<', 1)[0]!.trim() || 'somebody'
}

type Made = Partial<Pick<Save, 'author' | 'by' | 'agent' | 'agentName'>>

/** "Ben", "Ben's AI agent maple-viper" or "Ben's action sort" */
export function makerOf({ author, by, agent, agentName }: Made): string {
  const name = nameIn(author)
  const action = agent?.split(/^action:/)[1]
  if (action) return `${name}'s action ${action}`
  return by === 'agent' ? agentOf(agentName, name) : name
}

/** What an AI agent calls itself says neither what nor whose it is; the mark at its end is that of its session. */
export function agentOf(name = '', whose?: string): string {
  const plain = name.replace(/^([a-z]+-[a-z]+)-[0-9a-f]{3}$/, '$1')
  return [whose === 'you' ? 'your' : whose ? `${whose}'s` : 'an', 'AI agent', plain].filter(Boolean).join(' ')
}

/**
 * A name, or the word of somebody's that file names have in its place: "benode" for Ben Ode, if he is among the people. Its
 * mark only tells people of one name apart. Where one person made both versions, the lines have these words.
 */
export function called(label: string, all: string[] = [label], people: Iterable<string> = []): string {
  const bare = (word: string) => word.replace(/-[0-9a-f]{4}$/, '')
  const plain = (word: string) =>
    word
      .normalize('NFD')
      .replace(/[^\p{L}\p{N}]/gu, '')
      .toLowerCase()
  const name = bare(label)
  if (name === 'main') return 'the main line'
  if (all.some(other => other !== label && bare(other) === name)) return capital(label)
  return [...people].find(person => plain(person) === plain(name)) ?? capital(name)
}

export const capital = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)

/** "Ben", "Ben and Iva", "Ben, Iva and Tom", "5 people" */
export function listed(names: string[], most = 3): string {
  const all = [...new Set(names)]
  if (all.length > most) return `${all.length} people`
  return all.length < 2 ? (all[0] ?? '') : `${all.slice(0, -1).join(', ')} and ${all.at(-1)}`
}

/** Who made these saves. */
export const authorsOf = (saves: readonly Made[]): string => listed(saves.map(makerOf))
