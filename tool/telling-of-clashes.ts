import { basename, dirname, join } from 'node:path'
import { fileSha256 } from '../src/base/file-sha256.ts'
import { entriesOf } from '../src/base/files-and-folders.ts'
import { shellWord } from '../src/base/shell-word.ts'
import { superpositionsOf } from '../src/vault/copy/clashes/open-clashes.ts'
import { advise, count, shown } from './answer.ts'
import { tellingOfRules } from './left-out-words.ts'
import type { Asked } from './project-named.ts'

/** Does what may bring other people's changes, and tells how many files are in two versions since. */
export async function tellingOfClashes<T>(asked: Asked, work: () => Promise<T>): Promise<T> {
  const openNow = () => superpositionsOf(asked.root).open.map(({ path }) => path)
  const before = new Set(openNow())
  const settledMeanwhile = watchOwnVersions(asked.root)
  const done = await tellingOfRules(asked.root, work)
  advise(settledMeanwhile())
  const added = openNow().filter(path => !before.has(path))
  if (added.length === 0) return done
  const list = `\`quarn swap ${shellWord(asked.project.name)}\` lists them`
  advise(`others changed the same: ${count(added.length, 'file')} in two versions now, both kept (${list})`)
  return done
}

/** Answers what tells, once others' changes are here, that they settled a clash and where this person's version lies. */
function watchOwnVersions(root: string): () => string[] {
  const own = superpositionsOf(root).open.flatMap(({ path, here }) =>
    here === 'kept' ? [] : [{ path, text: fileSha256(join(root, path)) }],
  )
  return () => {
    const open = new Set(superpositionsOf(root).open.map(({ path }) => path))
    return own.flatMap(({ path, text }) => {
      if (text === null || open.has(path) || fileSha256(join(root, path)) === text) return []
      const folder = dirname(path)
      const stem = basename(path).replace(/(?<=.)\.[^.]*$/, '')
      const names = entriesOf(join(root, folder)).map(({ name }) => name)
      const kept = names.find(name => name.startsWith(`${stem}~`) && fileSha256(join(root, folder, name)) === text)
      const where = kept === undefined ? 'an earlier save has yours' : `yours is ${shown(join(folder, kept))} now`
      return [`others settled the two versions of ${shown(path)}: ${where}`]
    })
  }
}
