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
  const words = new Map(wordsOf(tagged).map(word => [nameOf(word), word]))
  let changed = false
  let renewed = false
  const isLive = (word: Word) => !word.removed && (word.expires ?? Number.POSITIVE_INFINITY) > now
  const asked = setOf(change.parents)
  const isNamed = (word: Word) => isLive(word) && (change.anyParent || setOf(word.parents) === asked)

  const take = (fits: (word: Word) => boolean) => {
    for (const [name, word] of words) {
      if (!fits(word)) continue
      changed = true
      const isPlain = word.parents.length === 0 && word.expires === undefined
      if (isPlain) words.delete(name)
      else words.set(name, { ...word, expires: now, removed: true })
    }
  }
  const put = (tag: string) => {
    const name = nameOf({ tag, parents: change.parents })
    const there = words.get(name)
    if (there && isLive(there)) {
      if (there.expires === change.expires) return
      renewed = true
      words.set(name, withEnd(there, change.expires))
      return
    }
    changed = true
    const source = change.parents.length > 0 && change.source !== undefined ? { source: change.source } : {}
    // The newest word stands last.
    words.delete(name)
    words.set(name, withEnd({ tag, parents: change.parents, ...source }, change.expires))
  }

  if (change.clear) take(word => (change.parents.length === 0 ? isLive(word) : isNamed(word)))
  const removed = new Set(change.remove)
  if (removed.size > 0) take(word => removed.has(word.tag) && isNamed(word))
  const values = new Map(change.set.map(pair => [keyOf(pair), pair]))
  if (values.size > 0) take(word => (values.get(keyOf(word.tag)) ?? word.tag) !== word.tag && isNamed(word))
  for (const tag of [...change.add, ...values.values()]) put(tag)

  const kept = [...words.values()].filter(word => isLive(word) || (word.expires ?? now) > now - PAST_KEPT_MS)
  return { tagged: taggedOf(kept), changed, renewed }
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

/** One word under one set of parents, of which there is one at a time. */
function nameOf({ tag, parents }: Pick<Word, 'tag' | 'parents'>): string {
  return JSON.stringify([tag, setOf(parents)])
}

function setOf(parents: string[]): string {
  return JSON.stringify([...parents].sort())
}

/** "status:" of "status:done". */
function keyOf(word: string): string {
  return word.slice(0, word.indexOf(':') + 1)
}
