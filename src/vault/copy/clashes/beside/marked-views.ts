import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileSha256 } from '../../../../base/file-sha256.ts'
import { fileSize, readRegularFile } from '../../../../base/files-and-folders.ts'
import { firstFew } from '../../../../base/texts.ts'
import { pathKey } from '../../../../install/path-key.ts'
import { unsavedHere } from '../../../history/project-status.ts'
import { tellsOfClashes } from '../../../rules/own-folders.ts'
import { readSuperposed } from './superposition-record.ts'
import { type PathSwap, readSwaps, shownFiles, viewFilesOf } from './swaps-record.ts'

const VIEW_MARK = /^(?:<{7}|\|{7}|>{7}) /m
/** As only our views label them. */
const OWN_MARK = /^(?:<{7} branch \(|\|{7} base )/m
const DIVIDER = '======='
/** A view merges texts of up to 8 MiB each. */
const MOST = 24 * 1024 * 1024

/**
 * A text with both versions of a clash between marked lines, as a three-way view left it: at the clashing file's path,
 * also once it is gone from there, or where somebody moved or copied it.
 */
export type MarkedView = { clash: string; at: string }

/** Those of open clashes. */
export async function markedViews(root: string): Promise<MarkedView[]> {
  const views = await everyMarkedView(root)
  if (views.length === 0) return []
  const open = readSuperposed(root).paths
  return views.filter(({ clash }) => open[clash])
}

/** The same, also of clashes that are over. */
export async function everyMarkedView(root: string): Promise<MarkedView[]> {
  const swaps = readSwaps(root)
  const viewed = Object.entries(swaps.paths).filter(([clash, swap]) => swap.viewed?.[clash] !== undefined)
  if (viewed.length === 0) return []
  const isInPlace = (clash: string) => !existsSync(join(root, clash)) || VIEW_MARK.test(textAt(root, clash))
  const inPlace = viewed.flatMap(([clash, { at }]) => (at === undefined && isInPlace(clash) ? [clash] : []))
  const keyOf = (path: string) => pathKey(join(root, path))
  const kept = (swaps.kept ?? []).map(copy => copy.path)
  const known = new Set([...inPlace, ...shownFiles(swaps), ...kept].map(keyOf))
  const elsewhere = ((await unsavedHere(root)) ?? []).flatMap(({ rel, change }) => {
    const isOther = change !== 'D' && !known.has(keyOf(rel)) && !tellsOfClashes(rel)
    const clash = isOther ? clashOf(root, rel, viewed) : undefined
    return clash === undefined ? [] : [{ clash, at: rel }]
  })
  return [...inPlace.map(clash => ({ clash, at: clash })), ...elsewhere]
}

export const settleMarkedFirst = (paths: string[]) =>
  `settle first (quarn resolve): between marked lines both versions stand in ${firstFew(paths)}`

/**
 * The digest of the text that a three-way view merged for a clash, which may go again; none when a line of the person's
 * own stands only there, since they took it out of their version beside it.
 */
export function passingText(root: string, clash: string, swap: PathSwap, at = clash): string | null {
  const digest = swap.viewed?.[clash] ?? null
  const beside = viewFilesOf(clash, swap)
  if (digest === null || beside.every(file => swap.viewed?.[file] !== null)) return digest
  const elsewhere = new Set(beside.flatMap(file => textAt(root, file).split('\n')))
  const isElsewhere = (line: string) => elsewhere.has(line) || line === DIVIDER || VIEW_MARK.test(line)
  return textAt(root, at).split('\n').every(isElsewhere) ? digest : null
}

/** The clash whose view a file holds, if any. Others write such lines, too, but with labels of their own. */
function clashOf(root: string, path: string, viewed: [string, PathSwap][]): string | undefined {
  if (!OWN_MARK.test(textAt(root, path))) return undefined
  const digest = fileSha256(join(root, path))
  const same = viewed.find(([clash, swap]) => swap.viewed?.[clash] === digest)
  const gone = viewed.find(([clash]) => !existsSync(join(root, clash)))
  return (same ?? gone ?? viewed[0]!)[0]
}

/** One character a byte; nothing for what is no text of such a size. */
function textAt(root: string, path: string): string {
  const file = join(root, path)
  try {
    return fileSize(file) > MOST ? '' : readRegularFile(file).toString('latin1')
  } catch {
    return ''
  }
}
