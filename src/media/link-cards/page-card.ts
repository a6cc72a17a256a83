export type PageCard = {
  ok: true
  title?: string
  description?: string
  image?: string
  site?: string
  icon?: string
}
type Tag = Record<string, string>

/** What a page says of itself for those who link to it. */
export function pageCard(html: string, address: URL): PageCard {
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
    const end = html.indexOf('>', opening.lastIndex)
    if (end < 0) break
    const attributes = html
      .slice(opening.lastIndex, end)
      .matchAll(/(?<![\w:-])([\w:-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g)
    tags.push(
      Object.fromEntries([...attributes].reverse().map(([, key, one, other]) => [key!.toLowerCase(), one ?? other!])),
    )
    opening.lastIndex = end
  }
  return tags
}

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
