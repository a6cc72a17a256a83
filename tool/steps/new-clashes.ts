import { shellWord } from '../../src/base/shell-word.ts'
import { superpositionsOf } from '../../src/vault/copy/clashes/open-clashes.ts'
import { takeObeyedWords } from '../../src/vault/history/obeyed-files.ts'
import { advise, count } from '../answers/answer.ts'
import type { Asked } from '../asked/project-named.ts'
import { tellingOfRules } from './dropped-rules.ts'
import { watchOwnVersions } from './settled-meanwhile.ts'

/** Does what may bring other people's changes, and tells how many files are in two versions since. */
export async function tellingOfClashes<T>(asked: Asked, work: () => Promise<T>): Promise<T> {
  const openNow = () => superpositionsOf(asked.root).open.map(({ path }) => path)
  const before = new Set(openNow())
  const settledMeanwhile = watchOwnVersions(asked.root)
  const done = await tellingOfRules(asked.root, work)
  advise([...settledMeanwhile(), takeObeyedWords(asked.root)])
  const added = openNow().filter(path => !before.has(path))
  if (added.length === 0) return done
  const list = `\`quarn swap ${shellWord(asked.project.name)}\` lists them`
  advise(`others changed the same: ${count(added.length, 'file')} in two versions now, both kept (${list})`)
  return done
}
