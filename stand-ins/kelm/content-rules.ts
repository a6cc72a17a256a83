import { join } from 'node:path'
import { readRegularFile } from '../../src/base/files-and-folders.ts'
import { textOfBytes } from '../../src/base/text-of-bytes.ts'
import { ignoreTest, rulesOfText } from '../../src/vault/rules/never-share-rules.ts'
import {
  compileView,
  inViewUnder,
  stepView,
  type ViewRule,
  type ViewState,
} from '../../src/vault/rules/view-matcher.ts'
import { fact, setFact } from '../store/database.ts'
import { fileAt, filesBelow } from '../store/file-lists.ts'
import { isInToolFolder, isToolName } from '../store/guarded-folders.ts'
import type { Link } from '../store/saves.ts'
import { openClashes, SIDECARS } from './clashes.ts'
import type { Copy } from './copy.ts'
import { type LeftOut, leftOut } from './left-out.ts'
import { linksNow, workingFiles } from './position.ts'
import { savedSide } from './text-of-file.ts'

/** What of a folder belongs to the project, as far as names tell. */
export type ContentRules = {
  /** All that they are made of: two with one text judge every path alike. */
  text: string
  view: ViewRule[]
  /** The view that the folder was last brought to, where somebody has written another into its file since. */
  shown: ViewRule[] | undefined
  /** Kept out, unless a save already holds it. */
  ignored(path: string, isFolder: boolean): boolean
  /** Kept out together with all that any rule could bring back below. */
  ignoredWhole(folder: string): boolean
  /** Folders that other projects fill, and the sides of a clash beside its file. */
  notOurs: Set<string>
  leftOut: LeftOut
}

export function contentRules(copy: Copy, links: Link[] = linksNow(copy)): ContentRules {
  const views = viewsOf(copy)
  const own = rulesOfText(neverShareText(copy, views))
  const engine = rulesIn(join(copy.dot, 'ignore'))
  const whole = ignoreTest(afterLastPutBack(own), { locked: afterLastPutBack(engine) })
  const notOurs = [
    ...links.map(link => link.path),
    ...openClashes(copy.store).flatMap(clash => SIDECARS.map(end => clash.path + end)),
  ]
  const notHere = leftOut(copy.store)
  return {
    ...views,
    text: JSON.stringify([viewText(copy), fact(copy.store, 'view'), own, engine, notOurs, [...notHere]]),
    ignored: ignoreTest(own, { locked: engine }),
    ignoredWhole: folder => whole(folder, true),
    notOurs: new Set(notOurs),
    leftOut: notHere,
  }
}

const NEVER_SHARE = '.quarnignore'

/** The project's list holds whatever the copy takes in: one that has no place in the folder is read from the save. */
function neverShareText(copy: Copy, views: Views): string {
  const here = textOf(join(copy.folder, NEVER_SHARE))
  if (inView(views, NEVER_SHARE)) return here
  const saved = savedSide(copy, fileAt(copy.store, workingFiles(copy), NEVER_SHARE))?.read()
  return `${saved ? textOfBytes(saved) : ''}\n${here}`
}

export function viewRules(text: string): ViewRule[] {
  return compileView(text.split(/\r?\n/))
}

type Views = Pick<ContentRules, 'view' | 'shown'>

/** The text of the copy's view file. */
export function viewText(copy: Copy): string {
  return textOf(join(copy.dot, 'view'))
}

/**
 * Notes a view that somebody narrowed in its file. Should a power cut take the file, what the view kept out was not deleted.
 */
export function noteNarrowed(copy: Copy): void {
  const { view, shown } = viewsOf(copy)
  if (!shown) return
  for (const [path] of filesBelow(copy.store, workingFiles(copy)))
    if (isInView(view, path) && !isInView(shown, path)) return
  setFact(copy.store, 'view', viewText(copy))
}

function viewsOf(copy: Copy): Views {
  const text = viewText(copy)
  const shown = fact(copy.store, 'view') ?? text
  return { view: viewRules(text), shown: shown === text ? undefined : viewRules(shown) }
}

/**
 * Whether the folder is to hold a file of the save. One that only a view written by hand takes in comes with the next sync:
 * until then it is not here, and was not deleted.
 */
export function inView({ view, shown }: Views, path: string): boolean {
  return isInView(view, path) && (!shown || isInView(shown, path))
}

/**
 * Whether a copy with this view takes a file in. None takes the folder of a version-control program from others: with a
 * `.git` of somebody else's making, git would run that person's commands.
 */
export function isInView(rules: ViewRule[], path: string): boolean {
  return inViewUnder(rules, path) && !isInToolFolder(path)
}

/** The view's word on an entry, given that on its folder. */
export function viewOf(rules: ViewRule[], above: ViewState, path: string, name: string, isFolder: boolean): ViewState {
  if (isToolName(name)) return SHUT
  return stepView(rules, above, path.toLowerCase(), name.toLowerCase(), isFolder, path.split('/').length)
}

/** No rule puts back what lies below. */
const SHUT: Readonly<ViewState> = { excluded: true, decidedAt: Number.POSITIVE_INFINITY }

/** Whether the view keeps out a folder and all that could lie in it. */
export function outOfViewWhole(rules: ViewRule[], folder: ViewState): boolean {
  return folder.excluded && !rules.some((rule, at) => rule.negated && at > folder.decidedAt)
}

function rulesIn(file: string): string[] {
  return rulesOfText(textOf(file))
}

function afterLastPutBack(rules: string[]): string[] {
  return rules.slice(rules.findLastIndex(rule => rule.startsWith('!')) + 1)
}

function textOf(file: string): string {
  try {
    return textOfBytes(readRegularFile(file))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}
