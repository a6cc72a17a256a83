import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileSize } from '../../../base/file-size.ts'
import { readRegularFile } from '../../../base/regular-file.ts'
import { pathKey } from '../../../install/path-key.ts'
import type { Unsaved } from '../../engine/unsaved.ts'
import { unsavedHere } from '../../history/unsaved-here.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import { localFiles } from '../../never-share/local-walk.ts'
import { compileView, inViewUnder } from '../../rules/view-matcher.ts'
import { tellsOfClashes } from './clash-files.ts'
import { fileSha256 } from './file-sha256.ts'
import { readSuperposed } from './superposition-record.ts'
import { type PathSwap, readSwaps, shownFiles, viewFilesOf } from './swaps-record.ts'

const VIEW_MARK = /^(?:<{7}|\|{7}|>{7}) /m
/** As only our views label them. */
const OWN_MARK = /^(?:<{7} branch \(|\|{7} base )/m
const DIVIDER = '======='
/** A view merges texts of up to 8 MiB each. */
const MOST = 24 * 1024 * 1024

/** A text with both versions of a clash between marked lines, as a three-way view left it. */
export type MarkedView = {
  clash: string
  at: string
  /** The copy keeps nothing there, so that no save takes it yet. */
  outOfView?: boolean
}

/** Those of open clashes, at the clashing file's path and wherever somebody moved or copied them. */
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
  const inPlace = viewed.flatMap(([clash, { at }]) => (at === undefined && isMarked(root, clash) ? [clash] : []))
  const keyOf = (path: string) => pathKey(join(root, path))
  const kept = (swaps.kept ?? []).map(copy => copy.path)
  const known = new Set([...inPlace, ...shownFiles(swaps), ...kept].map(keyOf))
  const outside = outOfView(root)
  const elsewhere = [...((await unsavedHere(root)) ?? []), ...outside].flatMap(file => {
    const isOther = file.change !== 'D' && !known.has(keyOf(file.rel)) && !tellsOfClashes(file.rel)
    const clash = isOther && isMarked(root, file.rel) ? clashOf(root, file, viewed) : undefined
    return clash === undefined ? [] : [{ clash, at: file.rel, outOfView: outside.includes(file) }]
  })
  return [...inPlace.map(clash => ({ clash, at: clash })), ...elsewhere]
}

/** The engine tells of no file where a partial copy keeps nothing. */
function outOfView(root: string): Unsaved[] {
  const rules = compileView(viewRulesOf(root).rules)
  if (rules.length === 0) return []
  return localFiles(root)().flatMap(rel => (inViewUnder(rules, rel) ? [] : [{ rel, change: 'A' }]))
}

export type MarkedPlaces = {
  /** Where the file is that the marked lines stand in; none when its own path holds another text. */
  place: string | undefined
  copies: string[]
}

/** Where the marked text of one clash is now, and where further copies of it are. */
export function markedPlaces(root: string, clash: string, views: MarkedView[]): MarkedPlaces {
  const own = views.filter(view => view.clash === clash)
  const isMoved = own.length > 0 && !existsSync(join(root, clash))
  // A file moved out of view would be in no save: it belongs at its own path.
  const moved = isMoved ? (own.find(view => !view.outOfView)?.at ?? clash) : undefined
  const place = own.find(view => view.at === clash)?.at ?? moved
  return { place, copies: own.map(view => view.at).filter(at => at !== place) }
}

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

/** The clash whose view a file with marked lines holds. Others write such lines, too. */
function clashOf(root: string, { rel, from }: Unsaved, viewed: [string, PathSwap][]): string | undefined {
  const digest = fileSha256(join(root, rel))
  const same = viewed.find(([clash, swap]) => swap.viewed?.[clash] === digest)
  if (same) return same[0]
  const clashes = viewed.map(([clash]) => clash)
  const gone = clashes.filter(clash => !existsSync(join(root, clash)))
  const nameOf = (path: string) => basename(path).toLowerCase()
  const moved = gone.find(clash => clash === from || nameOf(clash) === nameOf(rel))
  return moved ?? (OWN_MARK.test(textAt(root, rel)) ? (gone[0] ?? clashes[0]) : undefined)
}

function isMarked(root: string, path: string): boolean {
  return VIEW_MARK.test(textAt(root, path))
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
