import type { IncomingMessage } from 'node:http'
import { asFields, words } from '../../base/json-of.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { isRecent } from '../../base/times.ts'
import { internet, publicPage, type Way } from './public-page.ts'

const KEEP_MS = 60 * 60_000
const MOST_KEPT = 500
const MAX_HTML = 512 * 1024

/** Sites of films tell in a form of their own what a link leads to. */
const FILM_SITES: Record<string, string> = {
  'youtube.com': 'https://www.youtube.com/oembed?format=json&url=',
  'youtu.be': 'https://www.youtube.com/oembed?format=json&url=',
  'music.youtube.com': 'https://www.youtube.com/oembed?format=json&url=',
  'vimeo.com': 'https://vimeo.com/api/oembed.json?url=',
}

type FilmCard = { ok: true; title?: string; author?: string; site?: string; image?: string }
type LinkCard = PageCard | FilmCard | Refused

const cards = new Map<string, { card: LinkCard; at: number }>()

/** What is shown in place of a bare link: the title, a picture and more of the page that it leads to. */
export async function linkPreview(link: string, way: Way = internet): Promise<LinkCard> {
  const kept = cards.get(link)
  if (kept && isRecent(kept.at, KEEP_MS)) return kept.card
  const card = await cardOf(link, way).catch((error: Error) => refused(error.message))
  if (cards.size > MOST_KEPT) cards.delete(cards.keys().next().value!)
  cards.set(link, { card, at: Date.now() })
  return card
}

async function cardOf(link: string, way: Way): Promise<LinkCard> {
  const site = FILM_SITES[new URL(link).hostname.replace(/^(www|m)\./, '')]
  if (site) return filmCard(site + encodeURIComponent(link), way)
  const found = await publicPage(link, 'text/html,application/xhtml+xml', way)
  if (found && /text\/html|xhtml/i.test(found.page.headers['content-type'] ?? '')) {
    return pageCard(await textUntil(found.page, '</head>'), found.address)
  }
  found?.page.destroy()
  return refused('not a page')
}

async function filmCard(question: string, way: Way): Promise<LinkCard> {
  const found = await publicPage(question, 'application/json', way)
  if (!found) return refused('no answer')
  const said = asFields(JSON.parse(await textUntil(found.page)))
  const image = words(said.thumbnail_url)
  return {
    ok: true,
    title: words(said.title),
    author: words(said.author_name),
    site: words(said.provider_name),
    image: image?.startsWith('https:') ? image : undefined,
  }
}

/** Reads on to a mark, or to as much as any page needs: some never end. */
async function textUntil(page: IncomingMessage, mark?: string): Promise<string> {
  page.setEncoding('utf8')
  let text = ''
  let end = ''
  for await (const piece of page as AsyncIterable<string>) {
    text += piece
    end = (end + piece).toLowerCase()
    if (text.length >= MAX_HTML || (mark && end.includes(mark))) break
    end = end.slice(-8)
  }
  return text.slice(0, MAX_HTML)
}

export const resetForTests = () => cards.clear()

type PageCard = {
  ok: true
  title?: string
  description?: string
  image?: string
  site?: string
  icon?: string
}
type Tag = Record<string, string>

/** What a page says of itself for those who link to it. */
function pageCard(html: string, address: URL): PageCard {
  const metas = tagsOf(html, 'meta')
  const said = (...keys: string[]) => {
    const found = keys.flatMap(key => metas.filter(meta => (meta.property ?? meta.name)?.toLowerCase() === key))
    return decoded(found.find(meta => meta.content)?.content)
  }
  return {
    ok: true,
    title: (said('og:title', 'twitter:title') ?? titleOf(html))?.slice(0, 200),
    description: said('og:description', 'twitter:description', 'description')?.slice(0, 300),
    image: secure(said('og:image', 'og:image:url', 'twitter:image'), address),
    site: said('og:site_name')?.slice(0, 80) ?? address.hostname.replace(/^www\./, ''),
    icon: secure(iconOf(html), address),
  }
}

function titleOf(html: string): string | undefined {
  const start = endOfTag(html, 'title')
  const end = start === undefined ? -1 : html.indexOf('<', start)
  const isWhole = end > -1 && html.slice(end, end + 7).toLowerCase() === '</title'
  const title = isWhole ? html.slice(start, end) : ''
  return title.length > 300 ? undefined : decoded(title)
}

function iconOf(html: string): string | undefined {
  const icon = tagsOf(html, 'link').find(({ rel }) => /^(shortcut )?icon$/i.test(rel ?? ''))
  return icon ? decoded(icon.href) : '/favicon.ico'
}

/** A picture that the page can show: it loads nothing over plain http. */
function secure(link: string | undefined, address: URL): string | undefined {
  if (!link || !URL.canParse(link, address.href)) return undefined
  const whole = new URL(link, address)
  return whole.protocol === 'https:' ? whole.href : undefined
}

/**
 * The attributes of every tag of a name. The text comes from anybody, so each step must go forward in it: an expression for a
 * whole tag takes minutes for a page that opens a hundred thousand of them and closes none.
 */
function tagsOf(html: string, name: string): Tag[] {
  const tags: Tag[] = []
  const opening = new RegExp(`<${name}\\b`, 'gi')
  while (opening.exec(html)) {
    const attributes: [string, string][] = []
    PART_OF_TAG.lastIndex = opening.lastIndex
    let part = PART_OF_TAG.exec(html)
    for (; part && part[0] !== '>'; part = PART_OF_TAG.exec(html)) {
      const [, key, one, other] = part
      const value = one ?? other
      if (key && value !== undefined) attributes.push([key.toLowerCase(), value])
    }
    if (!part) break
    tags.push(Object.fromEntries(attributes.reverse()))
    opening.lastIndex = PART_OF_TAG.lastIndex
  }
  return tags
}

/** An attribute, whose value may hold any sign but its own quotes, or what stands between two. */
const PART_OF_TAG = /([\w:-]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'))?|[^\w:>-]+|>/y

function endOfTag(html: string, name: string): number | undefined {
  const start = html.search(new RegExp(`<${name}\\b`, 'i'))
  const end = start < 0 ? -1 : html.indexOf('>', start)
  return end < 0 ? undefined : end + 1
}

const NAMED: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }

function decoded(text: string | undefined): string | undefined {
  const plain = text
    ?.replace(/&(?:#x([\da-f]+)|#(\d+)|(amp|lt|gt|quot|apos|nbsp));/gi, (_all, hex, decimal, name) =>
      name ? NAMED[name.toLowerCase()]! : String.fromCodePoint(hex ? parseInt(hex, 16) : Number(decimal)),
    )
    .replace(/\s+/g, ' ')
    .trim()
  return plain || undefined
}
