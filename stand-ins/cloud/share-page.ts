/*
 * Answers a share link with a web page, or with one file of the project. Both handlers first ask
 * linkedSave which project and save the link opens; a refusal becomes a page through nothing, and
 * otherwise projectPart lists the files or savedFile finds the one asked for. Nothing is kept
 * between requests. Values from the project go through escaped before they enter the HTML.
 */
import { formatBytes } from '../../src/base/sizes.ts'
import type { VaultFile } from '../store/vault-types.ts'
import type { Cloud } from './cloud-context.ts'
import type { Answer, Ask } from './http/answer.ts'
import { escaped, page } from './http/page.ts'
import { open, type Route } from './http/routes.ts'
import { fileAnswer, mediaType, savedFile } from './served-files.ts'
import { type Linked, linkedSave } from './share-links.ts'

/** What a browser shows of a link that people share. */
export const sharePage: Route[] = [
  ...['/s/:slug', '/s/:slug/', '/f/:slug', '/f/:slug/'].map(path => open('share', 'GET', path, showLink)),
  open('share', 'GET', '/s/:slug/*', showFile),
]

const FILES_SHOWN = 1000
/** Velloran's own notes travel with the files, and are nobody's. */
const OURS = /^\.(velloran|quarn)/

function showLink(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, null)
  if (found.ok) return page(200, found.project.displayName, projectPart(cloud, found))
  // Only a 401 also shows how to get a copy with an account; other refusals show their message
  // alone.
  return nothing(found.answer, found.answer.status === 401 ? wayToCopy(cloud, ask.params.slug!) : '')
}

function showFile(cloud: Cloud, ask: Ask): Answer {
  const found = linkedSave(cloud, ask, null)
  if (!found.ok) return nothing(found.answer)
  const file = savedFile(found.saves, found.save.id, ask.params.rest!)
  if (file) return fileAnswer(file, ask.headers.range)
  return page(404, 'This file is not there', '<p>The newest save of the project has no such file.</p>')
}

function nothing({ status, json }: Answer, way = ''): Answer {
  // The cast is unchecked: it counts on every refusal of linkedSave carrying a message in its
  // json.
  const { message } = json as { message: string }
  return page(status, 'This link shows nothing', `<p>${escaped(message)}</p>${way}`)
}

function projectPart(cloud: Cloud, { project, saves, save }: Linked): string {
  // Filtered before the cut, so that hidden files neither take up places nor count. With 1,200
  // files left, the page says 1200 files, lists 1000 and ends with "and 200 more".
  const files = saves.files(save.id).filter(({ path }) => !OURS.test(path))
  const shown = files.slice(0, FILES_SHOWN)
  const isPicture = ({ path }: VaultFile) => mediaType(path)?.startsWith('image/') === true
  // Encodes each part by itself so that the slashes stay: "a b/c#1.png" becomes "a%20b/c%231.png".
  // Unencoded, the browser would cut the address at the "#".
  const addressOf = (path: string) => `/s/${project.address}/${path.split('/').map(encodeURIComponent).join('/')}`
  const entry = ({ path, size }: VaultFile, tile: string) => {
    const address = escaped(addressOf(path))
    return `<li><a href="${address}">${tile}${escaped(path)}</a>
<small>${formatBytes(size)} <a href="${address}" download aria-label="Download ${escaped(path)}">Download</a></small></li>`
  }
  const tiles = shown.filter(isPicture).map(file => {
    return entry(file, `<img src="${escaped(addressOf(file.path))}" alt="" loading="lazy">`)
  })
  const rows = shown.filter(file => !isPicture(file)).map(file => entry(file, ''))
  // Names the save by its id, so the link asks for the save listed here even if a newer one is
  // made meanwhile.
  const archive = `/f/${project.address}/.vault/archive/${save.id}/zip`
  return `${STYLE}
<p>${files.length} ${files.length === 1 ? 'file' : 'files'}, as of save ${save.number}.
<a href="${archive}" download="${escaped(project.displayName)}.zip">Download all</a></p>
<ul class="tiles">${tiles.join('\n')}</ul>
<ul>${rows.join('\n')}</ul>
${files.length > shown.length ? `<p>and ${files.length - shown.length} more</p>` : ''}
<p><small>This address works on this computer only.</small></p>
<details><summary>In a terminal</summary>${wayToCopy(cloud, project.address)}</details>`
}

const STYLE = `<style>
ul { list-style: none; padding: 0 }
li { display: flex; justify-content: space-between; gap: 1em; padding: .5em 0; border-top: 1px solid #8885 }
li > a { overflow-wrap: anywhere }
small { white-space: nowrap }
.tiles { display: grid; grid-template-columns: repeat(auto-fill, minmax(13em, 1fr)); gap: 1.5em 1em }
.tiles li { display: block; padding: 0; border: 0 }
.tiles small { display: block }
img { display: block; width: 100%; aspect-ratio: 4 / 3; object-fit: contain; background: #8882; margin-bottom: .4em }
</style>`

/** Nobody signs in here with a browser, and with a link alone the tool knows neither this cloud nor the person. */
function wayToCopy(cloud: Cloud, address: string): string {
  // The commands are escaped as well: otherwise a browser would take the words in angle brackets
  // for a tag and not show them.
  return `<p>With an account of this cloud, this takes a copy that stays up to date:</p>
<pre>${escaped(`bin/quarn clone ${cloud.origin}/s/${address} --all`)}</pre>
<p>Without one, ask whoever sent you the link to invite you. On their computer this prints every line that you need:</p>
<pre>${escaped(`node bin/cloud invite ${address} <your e-mail address>`)}</pre>`
}
