import type { IncomingMessage } from 'node:http'
import { asFields, words } from '../../base/json-of.ts'
import { isRecent } from '../../base/recent.ts'
import { type Refused, refused } from '../../base/refused.ts'
import { type PageCard, pageCard } from './page-card.ts'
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
