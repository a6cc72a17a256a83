import { useEffect, useState } from 'preact/hooks'
import { velloran } from '../bridge.ts'
import { isFilm, isPdf, isPicture, isProse } from '../file-kinds.ts'
import { Icon } from '../icons/icon.tsx'
import { inTurn } from '../state/in-turn.ts'
import { beginningOf, isShownPdf, placeForLook, type Version } from '../state/version-content.ts'
import { useAnswer } from './loading.tsx'

type Small = { src: string } | { film: string } | { text: string }
/** Given is either a version in the project, or a file's place on the disk. */
type Given = { of: Version | string; size?: Size; stamp?: unknown }

/** How large the pictures are that are asked for, in pixels along the longer side. */
const PIXELS = { line: 96, card: 320, overview: 512 }
type Size = keyof typeof PIXELS

const TEXT_SHOWN = 600

/** A small picture of a file: what it shows, how its text begins, or a sheet. */
export function Thumbnail({ of, size = 'line', stamp }: Given) {
  /** Nothing until it is known, and null where there is nothing to show. */
  const [seen, setSeen] = useState<{ small: Small | null; path: string; save: string | undefined }>()
  const path = typeof of === 'string' ? of : of.path
  const save = typeof of === 'string' ? undefined : of.save
  const setSmall = (small: Small | null) => setSeen({ small, path, save })
  // What was just saved looks as it did. No other version stands in for the one that is still on its way.
  const isStill = seen?.path === path && (seen.save === save || seen.save === undefined)
  const small = isStill ? seen.small : undefined
  useEffect(() => {
    let isWanted = true
    const load = async () => {
      const place = typeof of === 'string' ? of : await placeForLook(of)
      return place === undefined ? undefined : smallOf(place, PIXELS[size])
    }
    inTurn(load, () => isWanted).then(
      found => isWanted && setSmall(found ?? null),
      () => isWanted && setSmall(null),
    )
    return () => {
      isWanted = false
    }
  }, [path, save, size, stamp])

  if (!small) {
    return <span class="thumb sheet-of">{small === null && <Icon name="file" />}</span>
  }
  if ('src' in small) return <SmallPicture src={small.src} />
  if ('film' in small) {
    return (
      <span class="thumb">
        <video src={`${small.film}#t=1`} preload="metadata" muted tabIndex={-1} onError={() => setSmall(null)} />
      </span>
    )
  }
  return (
    <span class={isProse(path) ? 'thumb text' : 'thumb text code'} aria-hidden="true">
      {small.text}
    </span>
  )
}

export const SmallPicture = ({ src }: { src: string }) => (
  <span class="thumb">
    <img
      src={src}
      alt=""
      // Else it is gone for a moment when another one takes its place.
      decoding="sync"
      onLoad={({ currentTarget: it }) => it.classList.toggle('upright', it.naturalHeight > it.naturalWidth)}
    />
  </span>
)

async function smallOf(place: string, size: number): Promise<Small | undefined> {
  const src = isPicture(place) ? await velloran.getThumbnail(place, size) : null
  if (src) return { src }
  const text = isPdf(place) ? undefined : await beginningOf(place)
  if (text) return { text: text.slice(0, TEXT_SHOWN) }
  const drawn = await velloran.getShellThumbnail(place, size)
  if (drawn) return { src: drawn }
  const pdf = (await isShownPdf(place)) && (await velloran.mediaUrl(place))
  if (pdf) return { src: await (await import('../pdf.ts')).coverOf(pdf) }
  const film = isFilm(place) && (await velloran.mediaUrl(place))
  return film ? { film } : undefined
}

const LOOKED_AT = 200
const FOLDERS = 3
const DEEP = 3

/** What a folder looks like: its newest pictures, or else how its newest text begins. */
export function FolderPicture({ folder, many = 1, size = 'line' }: { folder: string; many?: number; size?: Size }) {
  const { answer } = useAnswer(() => inTurn(() => facesOf(folder, many)), [folder, many])
  if (!answer || answer.length === 0) {
    return (
      <span class="thumb sheet-of">
        <Icon name="folder" />
      </span>
    )
  }
  return (
    <>
      {answer.map(path => (
        <Thumbnail key={path} of={path} size={size} />
      ))}
    </>
  )
}

async function facesOf(folder: string, many: number, deep = DEEP): Promise<string[]> {
  const { entries } = await velloran.browseDir(folder, LOOKED_AT, { unasked: true })
  const isShown = ({ name }: { name: string }) => !name.startsWith('.')
  const inside = await Promise.all(
    entries
      .filter(entry => entry.isDir && isShown(entry))
      .slice(0, FOLDERS)
      .map(({ path }) => velloran.browseDir(path, LOOKED_AT, { unasked: true })),
  )
  const files = [entries, ...inside.map(found => found.entries)]
    .flat()
    .filter(entry => !entry.isDir && isShown(entry))
    .sort((a, b) => (b.mtime ?? 0) - (a.mtime ?? 0))
  // Folders by year, month and day hold nothing else for a while.
  const below = inside.flatMap(found => found.entries).find(entry => entry.isDir && isShown(entry))
  if (files.length === 0 && below && deep > 0) return facesOf(below.path, many, deep - 1)
  const pictures = files.filter(({ name }) => isPicture(name)).slice(0, many)
  return (pictures.length > 0 ? pictures : files.slice(0, 1)).map(({ path }) => path)
}
