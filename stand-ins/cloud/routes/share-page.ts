/*
 * Renders a shared link as an HTML page, with or without a slash at the end of its address. A link
 * that linkedSave opens shows its save, a download link and a list of files; otherwise the page
 * keeps the refusal's status and shows its message. Text from projects, saves and the address
 * passes through escaped before it enters the markup.
 */
import type { Cloud } from '../cloud-context.ts'
import type { Answer, Ask } from '../http/answer.ts'
import { escaped, page } from '../http/page.ts'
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
  // Only a 401 adds the directions for getting a copy; other refusals show the message alone.
  const isPrivate = found.answer.status === 401
  const way = isPrivate ? wayToCopy(cloud, ask.params.slug!) : ''
  return page(found.answer.status, 'This link shows nothing', `<p>${escaped(message)}</p>${way}`)
}

/** Nobody signs in here with a browser, and with a link alone the tool knows neither this cloud nor the person. */
function wayToCopy(cloud: Cloud, address: string): string {
  return `<p>With an account of this cloud, this takes a copy that stays up to date:</p>
<pre>${escaped(`bin/quarn clone ${cloud.origin}/s/${address} --all`)}</pre>
<p>Without one, ask whoever sent you the link to invite you. On their computer this prints every line that you need:</p>
<pre>${escaped(`node bin/cloud invite ${address} <your e-mail address>`)}</pre>`
}

function projectPart(cloud: Cloud, { project, saves, save }: Linked): string {
  const files = saves.files(save.id)
  const rows = files
    .slice(0, FILES_SHOWN)
    .map(({ path, size }) => `<li>${escaped(path)} <small>${size} bytes</small></li>`)
  // Of 1200 files the page lists 1000 and adds "and 200 more".
  const more = files.length > rows.length ? `<p>and ${files.length - rows.length} more</p>` : ''
  return `<p>Save ${save.number}, ${files.length} files.
<a href="/f/${project.address}/.vault/all.tar">Download them all</a></p>
${wayToCopy(cloud, project.address)}
<ul>${rows.join('\n')}</ul>${more}`
}
