/** Words filed under others, or ending at a time. Ended and removed groups are kept for a while, to be told of. */
export type TagGroup = {
  parents: string[]
  tags: string[]
  expires?: number
  source?: string
  removed?: true
}

export type Tagged = { tags: string[]; parented: TagGroup[] }

export type TagChange = {
  add: string[]
  remove: string[]
  /** "key:value" words, each the only one of its key. */
  set: string[]
  /** The words go on and off inside the group of exactly these parents. */
  parents: string[]
  anyParent: boolean
  /** Takes every word off first: those of the parents named, or all. */
  clear: boolean
  source?: string
  expires?: number
}

const PAST_KEPT_MS = 30 * 24 * 60 * 60 * 1000

/** What is tagged after a change, whether a word came or went, and whether one only got another end. */
export function changeTags(
  tagged: Tagged,
  change: TagChange,
  now: number,
): { tagged: Tagged; changed: boolean; renewed: boolean } {
  let words = wordsOf(tagged)
  let changed = false
  let renewed = false
  const isLive = (word: Word) => !word.removed && (word.expires ?? Number.POSITIVE_INFINITY) > now
  const isNamed = (word: Word) => isLive(word) && (change.anyParent || sameSet(word.parents, change.parents))

  const take = (fits: (word: Word) => boolean) => {
    changed ||= words.some(fits)
    words = words.flatMap(word => {
      if (!fits(word)) return [word]
      const isPlain = word.parents.length === 0 && word.expires === undefined
      return isPlain ? [] : [{ ...word, expires: now, removed: true as const }]
    })
  }
  const put = (tag: string) => {
    const there = words.find(word => word.tag === tag && isLive(word) && sameSet(word.parents, change.parents))
    if (there) {
      if (there.expires === change.expires) return
      renewed = true
      words = words.map(word => (word === there ? withEnd(word, change.expires) : word))
      return
    }
    changed = true
    words = words.filter(word => word.tag !== tag || !sameSet(word.parents, change.parents))
    const source = change.parents.length > 0 && change.source !== undefined ? { source: change.source } : {}
    words.push(withEnd({ tag, parents: change.parents, ...source }, change.expires))
  }

  if (change.clear) take(word => (change.parents.length === 0 ? isLive(word) : isNamed(word)))
  take(word => isNamed(word) && change.remove.includes(word.tag))
  for (const pair of change.set) {
    const key = pair.slice(0, pair.indexOf(':') + 1)
    take(word => isNamed(word) && word.tag.startsWith(key) && word.tag !== pair)
  }
  for (const tag of [...change.add, ...change.set]) put(tag)

  const kept = words.filter(word => isLive(word) || (word.expires ?? now) > now - PAST_KEPT_MS)
  return { tagged: taggedOf(kept), changed, renewed }
}

/** The form in which words are kept and asked for. */
export function normalTag(word: string): string {
  return word.normalize('NFC').trim().toLowerCase().replace(/\s+/g, ' ')
}

type Word = { tag: string; parents: string[]; expires?: number; source?: string; removed?: true }

function wordsOf({ tags, parented }: Tagged): Word[] {
  const filed = parented.flatMap(({ tags, ...group }) => tags.map(tag => ({ tag, ...group })))
  return [...tags.map(tag => ({ tag, parents: [] })), ...filed]
}

function taggedOf(words: Word[]): Tagged {
  const tags = words.filter(word => word.parents.length === 0 && word.expires === undefined).map(word => word.tag)
  const groups = new Map<string, TagGroup>()
  for (const { tag, ...group } of words) {
    if (group.parents.length === 0 && group.expires === undefined) continue
    const { parents, expires, source, removed } = group
    const key = JSON.stringify([parents, expires, source, removed])
    const known = groups.get(key)
    if (known) known.tags.push(tag)
    else groups.set(key, { ...group, tags: [tag] })
  }
  return { tags, parented: [...groups.values()] }
}

function withEnd({ expires: _, ...word }: Word, expires: number | undefined): Word {
  return expires === undefined ? word : { ...word, expires }
}

function sameSet(one: string[], other: string[]): boolean {
  return one.length === other.length && one.every(word => other.includes(word))
}
