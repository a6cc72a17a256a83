/** The words of a Word document, a line for each paragraph; nothing for a file that is none, or far too long. */
export async function wordText(file: Uint8Array<ArrayBuffer>): Promise<string | undefined> {
  const body = partOf(file, 'word/document.xml')
  const xml = body && (await unpacked(body))
  if (!xml) return undefined
  let text = ''
  // Words that were struck out while changes are tracked, and what draws pictures, have other tags.
  for (const [tag, words] of xml.matchAll(/<w:t(?: [^>]*)?>([^<]*)<|<w:tab\/>|<w:br\b[^>]*>|<\/w:p>/g)) {
    text += words === undefined ? (tag === '<w:tab/>' ? '\t' : '\n') : words
  }
  return text.replace(/&(lt|gt|quot|apos|amp);/g, (_, name: keyof typeof SIGNS) => SIGNS[name])
}

const SIGNS = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' }
const END = 0x06054b50
const ENTRY = 0x02014b50
const TEXT_MOST = 20_000_000

/** A part of the zip archive that such a document is, as it is packed in there. */
function partOf(file: Uint8Array<ArrayBuffer>, name: string): Uint8Array<ArrayBuffer> | undefined {
  const view = new DataView(file.buffer, file.byteOffset, file.byteLength)
  const short = (at: number) => view.getUint16(at, true)
  const long = (at: number) => view.getUint32(at, true)
  let end = file.length - 22
  while (end >= 0 && long(end) !== END) end--
  if (end < 0) return undefined
  const within = (at: number, length: number) => file.subarray(at, at + length)
  for (let at = long(end + 16); at + 46 < end && long(at) === ENTRY; ) {
    const [packed, named, more, start] = [long(at + 20), short(at + 28), short(at + 30) + short(at + 32), long(at + 42)]
    if (new TextDecoder().decode(within(at + 46, named)) === name && start + 30 < end) {
      return within(start + 30 + short(start + 26) + short(start + 28), packed)
    }
    at += 46 + named + more
  }
  return undefined
}

async function unpacked(part: Uint8Array<ArrayBuffer>): Promise<string | undefined> {
  const parts = new Blob([part]).stream().pipeThrough(new DecompressionStream('deflate-raw')).getReader()
  const decoder = new TextDecoder()
  let text = ''
  try {
    for (let next = await parts.read(); !next.done; next = await parts.read()) {
      text += decoder.decode(next.value, { stream: true })
      if (text.length > TEXT_MOST) return undefined
    }
  } catch {
    return undefined
  } finally {
    void parts.cancel().catch(() => {})
  }
  return text
}
