import { plainLine } from '../../base/plain-text.ts'
import { foreignAddressRefusal } from '../cloud/origins.ts'
import { shareLink, webLinkRefusal } from '../cloud/share-links.ts'
import { fetchShareTree } from '../cloud/share-listing.ts'
import { DOT_IGNORE } from '../never-share/never-share-list.ts'
import { MANIFEST_FILE } from '../projects/manifest.ts'

const PREVIEW_REQUESTS = 256
const LINK = /^(?:vellorans?:\/\/[^/]+|https?:\/\/[^/]+\/[sfp])\/([\w.-]+)\/?$/i

type LinkPreview =
  { ok: true; name: string; leaves: { path: string; size: number }[]; bytes: number } | { ok: false; error: string }

/** Lists what a shared link holds without receiving it. */
export async function previewLink(given: string): Promise<LinkPreview> {
  const link = given.trim()
  const address = LINK.exec(link.split('?', 1)[0] ?? '')?.[1]
  if (!address) return { ok: false, error: 'that does not look like a share link' }
  // Our own project of that address is not what somebody else's link leads to.
  const refusal = /^http/i.test(link) ? webLinkRefusal(link) : foreignAddressRefusal(link, 'vault')
  if (refusal) return { ok: false, error: refusal }
  const read = await fetchShareTree(shareLink(address), undefined, { maxRequests: PREVIEW_REQUESTS })
  if (!read.ok) return { ok: false, error: read.error || 'that link did not describe itself' }
  if (read.partial) {
    const error = 'this project is too big to list here; receive it whole, or name the folders you want with a view'
    return { ok: false, error }
  }
  const leaves = read.index.files
    .map(({ path, size }) => ({
      path: path.replaceAll('\\', '/').replace(/^\/+/, ''),
      size: Number(size) || 0,
    }))
    .filter(({ path }) => path !== '' && path !== MANIFEST_FILE && path !== DOT_IGNORE)
    .sort((a, b) => a.path.localeCompare(b.path))
  if (leaves.length === 0) return { ok: false, error: 'that project holds no files yet' }
  const bytes = leaves.reduce((sum, { size }) => sum + size, 0)
  return { ok: true, name: plainLine(read.index.name) || address, leaves, bytes }
}
