import { signal } from '@preact/signals'
import { diffArrays } from 'diff'
import type { ComponentChildren } from 'preact'
import { useEffect, useMemo, useRef, useState } from 'preact/hooks'
import { isTaken } from '../../key-names.ts'
import { nameOf } from '../../paths.ts'
import { lookOf, openPdf, type Pdf } from '../../pdf.ts'
import { Ghosts, useAnswer } from '../loading.tsx'
import { comparedTold, type Side } from './compare-ways.tsx'
import { PictureSide, Pictures } from './pictures.tsx'

type Shown = { address: string; side: Side }
/** The children stand in for a document that can't be drawn. */
type Given = { earlier: Shown | undefined; later: Shown | undefined; children: ComponentChildren }

/** A PDF page by page: the pages run down, time runs across. */
export function PdfPages({ earlier, later, children }: Given) {
  const addresses = [earlier?.address, later?.address]
  const { answer, failed, slow } = useAnswer(
    () => Promise.all(addresses.map(address => address && openPdf(address))),
    addresses,
  )
  if (failed) return children
  if (!answer) return slow ? <Ghosts /> : <div class="grow" />
  const [was, is] = answer
  return <Paged was={was || undefined} is={is || undefined} earlier={earlier?.side} later={later?.side} />
}

type Opened = { was: Pdf | undefined; is: Pdf | undefined; earlier: Side | undefined; later: Side | undefined }

/** The first page that changed is shown by itself only while nobody has begun to read. */
const SOON_MS = 3000

function Paged({ was, is, earlier, later }: Opened) {
  const leaves = useLeaves(was, is)
  const [chosen, choose] = useState<number | undefined>()
  const changed = leaves.filter(({ isSame }) => isSame === false)
  const at = Math.min(chosen ?? Math.max(0, leaves.indexOf(changed[0]!)), leaves.length - 1)
  const now = useRef(at)
  now.current = at
  useEffect(() => {
    const later = setTimeout(() => choose(now.current), SOON_MS)
    return () => clearTimeout(later)
  }, [])
  useEffect(() => {
    const turn = (event: KeyboardEvent) => {
      const by = { PageDown: 1, PageUp: -1 }[event.key]
      if (!by || isTaken(event)) return
      event.preventDefault()
      choose(Math.max(0, Math.min(now.current + by, leaves.length - 1)))
    }
    addEventListener('keydown', turn)
    return () => removeEventListener('keydown', turn)
  }, [leaves.length])

  const leaf = leaves[at]!
  const isCompared = leaves.every(({ isSame }) => isSame !== undefined)
  const pages = (is ?? was)!.pages
  const found = isCompared ? `${changed.length || 'none'} of ${pages} changed` : 'comparing'
  // The strip tells which page it is, and there is little room beside the ways to compare.
  const told = was && is ? found : `page ${leaf.is ?? leaf.was} of ${pages}`
  useEffect(() => {
    comparedTold.value = told
  }, [told])
  useEffect(() => () => void (comparedTold.value = undefined), [])
  return (
    <div class="paged">
      <Strip leaves={leaves} at={at} choose={choose} was={was} is={is} />
      <Sides leaf={leaf} was={was} is={is} earlier={earlier} later={later} />
    </div>
  )
}

/** The pages of both, and which of them changed, as that is found out. */
function useLeaves(was: Pdf | undefined, is: Pdf | undefined): Leaf[] {
  const looks = useMemo(() => signal<{ was: string[]; is: string[] }>({ was: [], is: [] }), [was, is])
  useEffect(() => {
    let isWanted = was !== undefined && is !== undefined
    const look = async () => {
      const [old, next]: [string[], string[]] = [[], []]
      for (let page = 1; isWanted && page <= Math.max(was!.pages, is!.pages); page++) {
        if (page <= was!.pages) old.push(await lookOf(was!, page).catch(String))
        if (page <= is!.pages) next.push(await lookOf(is!, page).catch(String))
        if (isWanted) looks.value = { was: [...old], is: [...next] }
      }
    }
    void look()
    return () => {
      isWanted = false
    }
  }, [was, is])
  return useMemo(
    () => leavesOf({ was: was?.pages ?? 0, is: is?.pages ?? 0 }, looks.value.was, looks.value.is),
    [looks.value],
  )
}

/** A page before and after, from 1; `isSame` is missing until both were looked at. */
type Leaf = { was?: number | undefined; is?: number | undefined; isSame?: boolean }

/**
 * Which pages belong together, by their looks as far as those are known. Where pages were put in or taken out, that shows
 * once all are known.
 */
export function leavesOf(many: { was: number; is: number }, was: string[], is: string[]): Leaf[] {
  if (many.was === many.is || was.length < many.was || is.length < many.is) {
    return Array.from({ length: Math.max(many.was, many.is) }, (_, at) => ({
      was: at < many.was ? at + 1 : undefined,
      is: at < many.is ? at + 1 : undefined,
      ...(many.was === many.is && was[at] && is[at] && { isSame: was[at] === is[at] }),
    }))
  }
  const leaves: Leaf[] = []
  let [old, next] = [0, 0]
  let gone: Leaf[] = []
  for (const { count, removed, added } of diffArrays(was, is)) {
    for (let at = 0; at < count; at++) {
      if (removed) leaves.push({ was: ++old, isSame: false })
      // What came in the place of a page is what became of it.
      else if (added && gone[at]) gone[at]!.is = ++next
      else if (added) leaves.push({ is: ++next, isSame: false })
      else leaves.push({ was: ++old, is: ++next, isSame: true })
    }
    gone = removed ? leaves.slice(-count) : []
  }
  return leaves
}

type StripGiven = {
  leaves: Leaf[]
  at: number
  choose(at: number): void
  was: Pdf | undefined
  is: Pdf | undefined
}

/** The pages that changed; those between them are one row, until somebody opens it. */
function Strip({ leaves, at, choose, was, is }: StripGiven) {
  const [isOpen, open] = useState(false)
  const isWhole = isOpen || !was || !is
  const rows: { places: number[]; isPage: boolean }[] = []
  leaves.forEach(({ isSame }, place) => {
    const isPage = isWhole || isSame === false || place === at
    const last = rows.at(-1)
    if (isPage || !last || last.isPage) rows.push({ places: [place], isPage })
    else last.places.push(place)
  })
  const list = useRef<HTMLOListElement>(null)
  useEffect(() => list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' }), [at])
  const number = (place: number) => leaves[place]!.is ?? leaves[place]!.was
  return (
    <ol class="leaves" aria-label="Pages" ref={list}>
      {rows.map(({ places, isPage }) => {
        const [first, last] = [places[0]!, places.at(-1)!]
        const leaf = leaves[first]!
        if (!isPage) {
          const title = places.every(place => leaves[place]!.isSame) ? 'These are the same' : 'Not compared yet'
          return (
            <li key={first}>
              <button type="button" title={title} onClick={() => open(true)}>
                {number(first)}
                {last > first && ` to ${number(last)}`}
              </button>
            </li>
          )
        }
        return (
          <li key={first}>
            <button
              type="button"
              aria-current={first === at || undefined}
              aria-label={`Page ${number(first)}`}
              title={was && !leaf.was ? 'new' : is && !leaf.is ? 'gone' : undefined}
              onClick={() => choose(first)}
            >
              {leaf.is ? <Small pdf={is!} page={leaf.is} /> : <Small pdf={was!} page={leaf.was!} />}
              {number(first)}
            </button>
          </li>
        )
      })}
    </ol>
  )
}

const SMALL_WIDE = 120

/** A page in the strip; it is drawn once it is seen. */
function Small({ pdf, page }: { pdf: Pdf; page: number }) {
  const box = useRef<HTMLSpanElement>(null)
  useEffect(() => {
    const seen = new IntersectionObserver(async ([entry]) => {
      if (!entry?.isIntersecting) return
      seen.disconnect()
      const canvas = await pdf.draw(page, SMALL_WIDE).catch(() => undefined)
      if (canvas) box.current?.replaceChildren(canvas)
    })
    seen.observe(box.current!)
    return () => seen.disconnect()
  }, [pdf, page])
  return <span ref={box} />
}

/** Enough to read the small letters of a page that was enlarged. */
const PAGE_WIDE = 1600

/** One page as it was and as it is, to be compared as pictures are. */
function Sides({ leaf, was, is, earlier, later }: Opened & { leaf: Leaf }) {
  const { answer } = useAnswer(
    () => Promise.all([leaf.was && pictureOf(was!, leaf.was), leaf.is && pictureOf(is!, leaf.is)]),
    [was, is, leaf.was, leaf.is],
  )
  useEffect(() => () => void answer?.map(src => src && URL.revokeObjectURL(src)), [answer])
  const [old, next] = answer ?? []
  const name = (of: Side, page: number | undefined) => `${nameOf(of.of.path)}, page ${page}`
  const one = old && earlier && { src: old, side: earlier, name: name(earlier, leaf.was) }
  const other = next && later && { src: next, side: later, name: name(later, leaf.is) }
  if (one && other) return <Pictures earlier={one} later={other} />
  if (one) return <PictureSide {...one} hue="then" />
  return other ? <PictureSide {...other} hue="now" /> : <div class="grow" />
}

async function pictureOf(pdf: Pdf, page: number): Promise<string> {
  const canvas = await pdf.draw(page, PAGE_WIDE)
  const drawn = await new Promise<Blob | null>(done => canvas.toBlob(done))
  return URL.createObjectURL(drawn!)
}
