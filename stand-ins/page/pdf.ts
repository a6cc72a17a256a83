import { GlobalWorkerOptions, getDocument, type PDFDocumentProxy } from 'pdfjs-dist'

export type Pdf = {
  pages: number
  draw(page: number, wide: number): Promise<HTMLCanvasElement>
  /** Its letters without the blanks, which programs set in other ways each time. */
  letters(page: number): Promise<string>
  close(): void
  /** How its pages look, as far as that was asked for. */
  looks: Promise<string>[]
}

/** By what is in the file: whoever opens one has mostly seen at a glance what changed in it. */
const looks = new Map<string, Promise<string>[]>()

/** What the build laid beside the page. */
const beside = (name: string) => new URL(`pdf/${name}`, document.baseURI).href
const SIDE_MOST = 4096

async function open(data: ArrayBuffer): Promise<Pdf> {
  GlobalWorkerOptions.workerSrc = beside('worker.js')
  const needs = { cMapUrl: 'cmaps/', standardFontDataUrl: 'standard_fonts/', wasmUrl: 'wasm/', iccUrl: 'iccs/' }
  const places = Object.fromEntries(Object.entries(needs).map(([need, folder]) => [need, beside(folder)]))
  const key = await hashOf(data)
  const known = looks.get(key) ?? []
  looks.set(key, known)
  const task = getDocument({ data, ...places })
  const pdf = await task.promise
  if (pdf.numPages === 0) throw new Error('it has no pages')
  return {
    pages: pdf.numPages,
    draw: (page, wide) => draw(pdf, page, wide),
    letters: async page => {
      const { items } = await (await pdf.getPage(page)).getTextContent()
      return items.map(item => ('str' in item ? item.str.replace(/\s/g, '') : '')).join('')
    },
    close: () => void task.destroy(),
    looks: known,
  }
}

async function draw(pdf: PDFDocumentProxy, number: number, wide: number): Promise<HTMLCanvasElement> {
  const page = await pdf.getPage(number)
  const { width, height } = page.getViewport({ scale: 1 })
  const viewport = page.getViewport({ scale: Math.min(wide / width, SIDE_MOST / height) })
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(viewport.width))
  canvas.height = Math.max(1, Math.round(viewport.height))
  await page.render({ canvas, viewport }).promise
  page.cleanup()
  return canvas
}

/** Those opened last. A file is looked at anew whenever something in its project changed, and mostly is the same one still. */
export const openPdf = byContent(4, open, pdf => pdf.close())

/** The first page, for a small look at the file. */
export const coverOf = byContent(200, data => reading(data!, pdf => smallPage(pdf, 1)))

/** The first page that looks otherwise, before and after: for a small look at what changed. */
export const firstChangeOf = byContent(200, (before, after) =>
  reading(before!, was =>
    reading(after!, async is => {
      const pages = Math.max(was.pages, is.pages)
      let page = 1
      while (page <= pages && (await isSame(was, is, page))) page++
      const shown = page > pages ? 1 : page
      return Promise.all([was, is].map(pdf => smallPage(pdf, Math.min(shown, pdf.pages))))
    }),
  ),
)

async function reading<Seen>(data: ArrayBuffer, look: (pdf: Pdf) => Promise<Seen>): Promise<Seen> {
  const pdf = await open(data)
  try {
    return await look(pdf)
  } finally {
    pdf.close()
  }
}

const smallPage = async (pdf: Pdf, page: number) => (await pdf.draw(page, COVER_WIDE)).toDataURL()
const COVER_WIDE = 320

async function isSame(was: Pdf, is: Pdf, page: number): Promise<boolean> {
  return page <= was.pages && page <= is.pages && (await lookOf(was, page)) === (await lookOf(is, page))
}

/** Makes something of files, and keeps it for so many, by what is in them. */
function byContent<Made>(most: number, make: (...data: ArrayBuffer[]) => Promise<Made>, drop = (_: Made) => {}) {
  const kept = new Map<string, Promise<Made>>()
  return async (...addresses: string[]): Promise<Made> => {
    const data = await Promise.all(addresses.map(async address => (await fetch(address)).arrayBuffer()))
    const key = String(await Promise.all(data.map(hashOf)))
    const made = kept.get(key) ?? make(...data)
    kept.delete(key)
    kept.set(key, made)
    if (kept.size > most) {
      const [oldest, last] = kept.entries().next().value!
      kept.delete(oldest)
      last.then(drop, () => {})
    }
    return made
  }
}

async function hashOf(data: BufferSource): Promise<string> {
  return String(new Uint32Array(await crypto.subtle.digest('SHA-256', data)))
}

const LOOK_WIDE = 320

/** Tells whether two pages look the same. Programs write even an unchanged page in another way each time. */
export function lookOf(pdf: Pdf, page: number): Promise<string> {
  const { looks } = pdf
  looks[page] ??= Promise.all([pdf.letters(page), pdf.draw(page, LOOK_WIDE)]).then(
    ([letters, canvas]) => nameOfLook(letters, dotsOf(canvas)),
    error => {
      // It may have been closed meanwhile.
      delete looks[page]
      throw error
    },
  )
  return looks[page]
}

/** The looks of all pages seen, by their letters. */
const seen = new Map<string, { name: string; dots: Float32Array }[]>()
let names = 0
/** Out of 255. A page that moved in its document, or whose font got more letters, is drawn a hair's breadth beside. */
const NEAR = 6

/** A name for how a page looks, which is that of one that looked the same. */
function nameOfLook(letters: string, dots: Float32Array): string {
  const alike = seen.get(letters) ?? []
  seen.set(letters, alike)
  const isNear = (one: Float32Array) =>
    one.length === dots.length && one.every((dot, at) => Math.abs(dot - dots[at]!) <= NEAR)
  const known = alike.find(one => isNear(one.dots))
  if (known) return known.name
  const name = String(++names)
  alike.push({ name, dots })
  return name
}

const DOT = 8

/** The mean colours of small squares. */
function dotsOf(canvas: HTMLCanvasElement): Float32Array {
  const { data, width, height } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height)
  const across = Math.ceil(width / DOT)
  const dots = new Float32Array(across * Math.ceil(height / DOT) * 4)
  for (let at = 0; at < data.length; at++) {
    const [x, y] = [(at >> 2) % width, Math.floor((at >> 2) / width)]
    dots[(Math.floor(y / DOT) * across + Math.floor(x / DOT)) * 4 + (at & 3)]! += data[at]! / DOT ** 2
  }
  return dots
}
