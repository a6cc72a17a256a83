import { basename, dirname, join } from 'node:path'
import { fileSha256 } from '../../src/base/file-sha256.ts'
import { entriesOf } from '../../src/base/folder-entries.ts'
import { superpositionsOf } from '../../src/vault/copy/clashes/open-clashes.ts'
import { shown } from '../answers/answer.ts'

/** Answers what tells, once others' changes are here, that they settled a clash and where this person's version lies. */
export function watchOwnVersions(root: string): () => string[] {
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
