import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { readFields, writeJsonAtomic } from '../../../base/json-file.ts'
import { shellWord } from '../../../base/shell-word.ts'
import { type Position, readPosition } from '../../history/position.ts'
import { versionDiffQuiet } from '../../history/version-diff.ts'
import { QUARN_DIR, tellsOfClashes } from '../../rules/own-folders.ts'

/** A copy that stands on an earlier save of its branch. */
export type GoneBack = {
  /** The number of the save it stands on. */
  on: number
  /** How many files have changed since; nothing when that can't be read. */
  files?: number
  /** Its person was told so: their next save of everything takes those files back. */
  takesBack?: true
}

export async function goneBack(root: string): Promise<GoneBack | null> {
  const position = await readPosition(root)
  if (!position?.tip || position.tip === position.revision) return null
  const diff = await versionDiffQuiet(root, position.revision, position.tip)
  const back = { on: position.revisionNumber, ...(wasTold(root, position) && { takesBack: true as const }) }
  if (!diff.ok) return back
  const { length } = diff.files.filter(({ path }) => !tellsOfClashes(path))
  return length > 0 ? { ...back, files: length } : null
}

/**
 * For whoever just went to an earlier save, from the branch that is named: which branch has it, when that is another one, and
 * what their next save of everything takes back.
 */
export async function goneBackTold(root: string, name: string, from?: string): Promise<(string | undefined)[]> {
  const position = await readPosition(root)
  if (position) noteTold(root, position)
  const back = await goneBack(root)
  const [branch, home] = [position?.branchName, from && `quarn branch ${shellWord(name)} switch ${shellWord(from)}`]
  return [
    home && branch && branch !== from ? `on ${branch} now, which has that save (\`${home}\` goes back)` : undefined,
    back ? goneBackWords(name, back) : undefined,
  ]
}

export function goneBackWords(name: string, { on, files, takesBack }: GoneBack): string {
  const [save, pull] = ['commit', 'pull'].map(command => `\`quarn ${command} ${shellWord(name)}\``)
  const what = files === undefined ? 'files' : files === 1 ? '1 file' : `${files} files`
  return takesBack
    ? `this copy stands on #${on}: ${save} takes ${what} back to how ${files === 1 ? 'it was' : 'they were'} there, for everybody (${pull} goes to the newest instead)`
    : `this copy stands on #${on}: ${save} saves your changes alone, over the newest save (${pull} goes there now)`
}

const toldFile = (root: string) => join(root, QUARN_DIR, 'velloran-told-back')

function noteTold(root: string, { revision, tip }: Position): void {
  try {
    writeJsonAtomic(toldFile(root), { revision, tip })
  } catch {
    // On a full disk their next save is one of their edits alone.
  }
}

/** Others' saves that came since were not told of. */
function wasTold(root: string, { revision, tip }: Position): boolean {
  const told = readFields(toldFile(root))
  return told.revision === revision && told.tip === tip
}

/** The person asked for the newest save: no save of theirs is to take that back, whatever they were told before. */
export function forgetGoingBack(root: string): void {
  rmSync(toldFile(root), { force: true })
}
