import { join } from 'node:path'
import { entriesRead, lstatAt } from '../../../base/files-and-folders.ts'
import { type StageRun, unstageAll } from '../../engine/stage.ts'
import { viewRulesOf } from '../../history/view-rules-file.ts'
import { neverShareLines } from '../../never-share/never-share-list.ts'
import { isPublished } from '../../projects/projects-file.ts'
import { ignoreTest, type PathTest } from '../../rules/never-share-rules.ts'
import { KELM_DIR, QUARN_DIR } from '../../rules/own-folders.ts'
import { compileViewLines, stepView, VIEW_START, type ViewRule, type ViewState } from '../../rules/view-matcher.ts'

/** A save that deletes more files than this is compared with what the last save holds here. */
export const MASS_DELETE_SOME = 100
/** A save that deletes more files than this always needs a yes. */
export const MASS_DELETE_ANY = 1000

/** How many files a save would delete, and of how many; null when they can't be counted. */
type MassDelete = { deleting: number; of: number | null }

/** Whether a save deletes so much that it needs a yes: more than a thousand files, or a quarter of the last save. */
export function massDelete(root: string, deleting: number, adding: number): MassDelete | null {
  if (deleting <= MASS_DELETE_SOME) return null
  const of = deleting > MASS_DELETE_ANY ? null : parentFilesHere(root, deleting, adding)
  return of === null || deleting * 4 >= of ? { deleting, of } : null
}

/** A save that would have deleted a great many files, of so many. */
export type MassDeleteRefused = MassDelete & { outcome: 'refused' }

/** Refuses a save that deletes so much, and leaves nothing of it staged. Named paths are not staged yet. */
export async function refuseMassDelete(
  root: string,
  staged: StageRun,
  namedPaths?: readonly string[],
): Promise<MassDeleteRefused | undefined> {
  const gone = namedPaths?.filter(path => !lstatAt(join(root, path))).length
  const refused = massDelete(root, gone ?? staged.deleted, staged.added)
  if (refused && !namedPaths) await unstageAll(root)
  return refused ? { outcome: 'refused', ...refused } : undefined
}

/** How many files the last save holds in this copy: what is on disk, less what this save adds, plus what it deletes. */
export function parentFilesHere(root: string, deleting: number, adding: number): number | null {
  const rules: Rules = {
    view: compileViewLines(viewRulesOf(root).rules),
    // Other people write this list too: its patterns are only for a test whose time is bounded.
    neverShared: ignoreTest(neverShareLines(root) ?? []),
  }
  const onDisk = countFiles(root, '', 1, rules, VIEW_START)
  return onDisk === null ? null : Math.max(0, onDisk - adding) + deleting
}

type Rules = { view: ViewRule[]; neverShared: PathTest }

const OWN_FOLDERS = new Set([QUARN_DIR, KELM_DIR])

function countFiles(root: string, folder: string, depth: number, rules: Rules, state: ViewState): number | null {
  const entries = entriesRead(join(root, folder))
  if (!entries) return folder === '' ? null : 0
  // A folder with an engine folder of its own is another project.
  if (folder !== '' && entries.some(entry => entry.name.toLowerCase() === QUARN_DIR)) return 0
  let files = 0
  for (const entry of entries) {
    const name = entry.name.toLowerCase()
    if (OWN_FOLDERS.has(name) || !(entry.isDirectory() || entry.isFile())) continue
    const path = folder === '' ? entry.name : `${folder}/${entry.name}`
    const here = stepView(rules.view, state, path.toLowerCase(), name, entry.isDirectory(), depth)
    if (entry.isDirectory()) files += countFiles(root, path, depth + 1, rules, here) ?? 0
    else if (!here.excluded && !rules.neverShared(path, false)) files++
  }
  return files
}

/** The refusal in words for the person. */
export function massDeleteWords(root: string, deleting: number, of: number | null): string {
  const ofThese = of ? ` of the ${of.toLocaleString('en-US')} the last save holds here` : ''
  return `this save would delete ${deleting.toLocaleString('en-US')} files${ofThese}, so nothing was saved: if you meant it, save again saying yes (the app asks; \`quarn commit --yes\`, the MCP's yes); if not, every one is still in this copy's last save${isPublished(root) ? ' and in the cloud' : ''}, and \`quarn restore <project> <path>\` puts a file or a folder back`
}
