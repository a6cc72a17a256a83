import { basename, dirname, join } from 'node:path'
import { fileSha256 } from '../src/base/file-sha256.ts'
import { entriesOf } from '../src/base/files-and-folders.ts'
import { shellWord } from '../src/base/shell-word.ts'
import { settledSides } from '../src/vault/copy/clashes/beside/join-records.ts'
import { readSuperposed } from '../src/vault/copy/clashes/beside/superposition-record.ts'
import { superpositionsOf } from '../src/vault/copy/clashes/open-clashes.ts'
import { advise, count, shown } from './answer.ts'
import { wordsAsked } from './command-list.ts'
import { tellingOfRules } from './left-out-words.ts'
import type { Asked } from './project-named.ts'

/** Tells of the files of a copy that are in two versions. */
export function clashesOpenWords(root: string, name: string): string | undefined {
  const { length } = superpositionsOf(root).open
  return length > 0 ? `${count(length, 'file')} in two versions: ${listedBy(name)}` : undefined
}

const listedBy = (name: string) => `\`quarn swap ${shellWord(name)}\` lists them`

let settledHere: readonly string[] = []

/** The command itself tells that its person settled these. */
export function noteSettledHere(paths: readonly string[]): void {
  settledHere = paths
}

/**
 * Does a command's work on a project. Any that changes one may send or get, and so bring other people's changes: tells which
 * clashes that met and ended, and what it did to the never-share list.
 */
export async function tellingOfClashes({ root, project }: Asked, work: () => Promise<void>): Promise<void> {
  const openNow = () => superpositionsOf(root).open.map(({ path }) => path)
  const before = new Set(openNow())
  const settledMeanwhile = watchOwnVersions(root)
  // Whoever asks for a rule is told of it.
  if (wordsAsked()[0] === 'ignore') await work()
  else await tellingOfRules(root, work)
  advise(settledMeanwhile())
  const added = openNow().filter(path => !before.has(path))
  if (added.length === 0) return
  const files = count(added.length, 'file')
  advise(`changed on both sides: ${files} in two versions now, both kept (${listedBy(project.name)})`)
}

/** Answers what tells, once others' changes are here, that they settled a clash and where this person's version lies. */
function watchOwnVersions(root: string): () => string[] {
  const { paths } = readSuperposed(root)
  const own = superpositionsOf(root).open.flatMap(({ path, here }) =>
    here === 'kept' ? [] : [{ path, here, text: fileSha256(join(root, path)), sides: settledSides(paths[path]!) }],
  )
  return () => {
    // On an earlier save, or another branch, a clash may be missing that nobody has settled.
    const { paths: open, settled = [] } = readSuperposed(root)
    return own.flatMap(({ path, here, text, sides }) => {
      const isSettled = !open[path] && !settledHere.includes(path) && sides.some(side => settled.includes(side))
      if (!isSettled || text === null || fileSha256(join(root, path)) === text) return []
      const folder = dirname(path)
      const stem = basename(path).replace(/(?<=.)\.[^.]*$/, '')
      const names = entriesOf(join(root, folder)).map(({ name }) => name)
      const kept = names.find(name => name.startsWith(`${stem}~`) && fileSha256(join(root, folder, name)) === text)
      // What was typed there on an older save, and is in none yet, came along.
      const isUnsaved = fileSha256(join(root, here)) === text
      const elsewhere = isUnsaved ? 'the next save puts yours beside it' : 'an earlier save has yours'
      const where = kept === undefined ? elsewhere : `yours is ${shown(join(folder, kept))} now`
      return [`others settled the two versions of ${shown(path)}: ${where}`]
    })
  }
}
