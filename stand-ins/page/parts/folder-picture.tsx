/*
 * Finds a few files that stand for a folder and draws their thumbnails. FolderPicture queues
 * facesOf through inTurn and asks again when folder or many changes; facesOf reads the folder and
 * some of its subfolders, and goes deeper only where it finds no files.
 */
import { velloran } from '../bridge.ts'
import { isPicture } from '../file-kinds.ts'
import { useAnswer } from '../state/answer.ts'
import { inTurn } from '../state/in-turn.ts'
import { Icon } from './icon.tsx'
import { Thumbnail } from './thumbnail.tsx'

const LOOKED_AT = 200
const FOLDERS = 3
const DEEP = 3

/** What a folder looks like: its newest pictures, or else how its newest text begins. */
export function FolderPicture({ folder, many = 1, size = 96 }: { folder: string; many?: number; size?: number }) {
  const { answer } = useAnswer(() => inTurn(() => facesOf(folder, many)), [folder, many])
  // Covers both an answer that is not there yet and a folder without files.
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

/**
 * Each further call starts two levels down, at a folder inside a subfolder. With deep at 3 the
 * calls start at levels 0, 2, 4 and 6, and then it ends.
 */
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
  // Without pictures, one file is given however large many is.
  return (pictures.length > 0 ? pictures : files.slice(0, 1)).map(({ path }) => path)
}
