import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { textOfBytes } from '../../src/base/text-of-bytes.ts'
import { ignoreTest, rulesOfText } from '../../src/vault/rules/never-share-rules.ts'
import {
  compileView,
  inViewUnder,
  stepView,
  type ViewRule,
  type ViewState,
} from '../../src/vault/rules/view-matcher.ts'
import { fileAt } from '../store/file-lists.ts'
import { isInToolFolder, isToolName } from '../store/own-names.ts'
import type { Link } from '../store/saves.ts'
import { openClashes, SIDECARS } from './clashes.ts'
import type { Copy } from './copy.ts'
import { leftOut } from './left-out.ts'
import { linksNow, workingFiles } from './position.ts'
import { savedSide } from './text-of-file.ts'

/** What of a folder belongs to the project, as far as names tell. */
export type ContentRules = {
  view: ViewRule[]
  /** Kept out, unless a save already holds it. */
  ignored(path: string, isFolder: boolean): boolean
  /** Kept out together with all that any rule could bring back below. */
  ignoredWhole(folder: string): boolean
  /** Folders that other projects fill, and the sides of a clash beside its file. */
  notOurs: Set<string>
  /** Files of the save that the disk cannot hold. */
  leftOut: Set<string>
}

export function contentRules(copy: Copy, links: Link[] = linksNow(copy)): ContentRules {
  const view = viewRules(textOf(join(copy.dot, 'view')))
  const own = rulesOfText(neverShareText(copy, view))
  const engine = rulesIn(join(copy.dot, 'ignore'))
  const whole = ignoreTest(afterLastPutBack(own), { locked: afterLastPutBack(engine) })
  return {
    view,
    ignored: ignoreTest(own, { locked: engine }),
    ignoredWhole: folder => whole(folder, true),
    notOurs: new Set([
      ...links.map(link => link.path),
      ...openClashes(copy.store).flatMap(clash => SIDECARS.map(end => clash.path + end)),
    ]),
    leftOut: leftOut(copy.store),
  }
}

const NEVER_SHARE = '.quarnignore'

/** The project's list holds whatever the copy takes in: one that has no place in the folder is read from the save. */
function neverShareText(copy: Copy, view: ViewRule[]): string {
  const here = textOf(join(copy.folder, NEVER_SHARE))
  if (isInView(view, NEVER_SHARE)) return here
  const saved = savedSide(copy, fileAt(copy.store, workingFiles(copy), NEVER_SHARE))?.read()
  return `${saved ? textOfBytes(saved) : ''}\n${here}`
}

export function viewRules(text: string): ViewRule[] {
  return compileView(text.split(/\r?\n/))
}

export function inView(rules: ContentRules, path: string): boolean {
  return isInView(rules.view, path)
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
    return textOfBytes(readFileSync(file))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}
