import type { Cloud } from '../cloud-context.ts'
import type { Answer, Ask } from '../http/answer.ts'
import { open, type Route } from '../http/routes.ts'
import { type Linked, linkedSave } from './share-link.ts'

/** What a browser shows of a link that people share. */
export const sharePage: Route[] = ['/s/:slug', '/s/:slug/', '/f/:slug', '/f/:slug/'].map(path =>
  open('share', 'GET', path, showLink),
)

const FILES_SHOWN = 1000

function showLink(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, null)
  if (found.ok) return page(200, found.project.displayName, projectPart(cloud, found))
  const { message } = found.answer.json as { message: string }
  // Nobody signs in here with a browser.
  const isPrivate = found.answer.status === 401
  const way = isPrivate ? `\n<pre>quarn auth login\n${cloneLine(cloud, ask.params.slug!)}</pre>` : ''
  return page(found.answer.status, 'This link shows nothing', `<p>${escaped(message)}</p>${way}`)
}

function cloneLine(cloud: Cloud, address: string): string {
  return escaped(`quarn clone ${cloud.origin}/s/${address} --all`)
}

function projectPart(cloud: Cloud, { project, saves, save }: Linked): string {
  const files = saves.files(save.id)
  const rows = files
    .slice(0, FILES_SHOWN)
    .map(({ path, size }) => `<li>${escaped(path)} <small>${size} bytes</small></li>`)
  const more = files.length > rows.length ? `<p>and ${files.length - rows.length} more</p>` : ''
  return `<p>Save ${save.number}, ${files.length} files.
<a href="/f/${project.address}/.vault/all.tar">Download them all</a>, or take a copy that stays up to date:</p>
<pre>${cloneLine(cloud, project.address)}</pre>
<ul>${rows.join('\n')}</ul>${more}`
}

function page(status: number, title: string, body: string): Answer {
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
    'x-content-type-options': 'nosniff',
  }
  const bytes = `<!doctype html><html lang="en"><meta charset="utf-8"><title>${escaped(title)}</title>
<style>body { font: 16px/1.5 system-ui; max-width: 45em; margin: 3em auto; padding: 0 1em }</style>
<h1>${escaped(title)}</h1>
${body}</html>
`
  return { status, headers, bytes }
}

/** Names of projects and files are other people's text. */
function escaped(text: string): string {
  const marks: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
  return text.replace(/[&<>"']/g, mark => marks[mark]!)
}
