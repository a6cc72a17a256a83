import { basename, dirname, join } from 'node:path'
import { fileSha256 } from '../src/base/file-sha256.ts'
import { entriesOf } from '../src/base/files-and-folders.ts'
import { shellWord } from '../src/base/shell-word.ts'
import { superpositionsOf } from '../src/vault/copy/clashes/open-clashes.ts'
import { type GoneBack, goneBack } from '../src/vault/copy/saves/commit/gone-back.ts'
import { takeObeyedWords } from '../src/vault/history/files-programs-obey.ts'
import { droppedNeverShare } from '../src/vault/never-share/keep-never-share.ts'
import { neverShareLines } from '../src/vault/never-share/never-share-list.ts'
import { advise, count, shown } from './answer.ts'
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

/**
 * Does what may bring other people's changes, and tells what they took off the never-share list, as saves may hold it now, and
 * which of them programs obey.
 */
export async function tellingOfRules<T>(root: string, work: () => Promise<T>): Promise<T> {
  const before = neverShareLines(root)
  const done = await work()
  const dropped = droppedNeverShare(root, before)
  if (dropped.length > 0) advise(`no longer on the never-share list: ${dropped.map(shown).join(', ')}`)
  advise(takeObeyedWords(root))
  return done
}

/** Which lines of the never-share list stayed, although the save that was brought here lacks them. */
export function keptWords({ keptNeverShare = [] }: { keptNeverShare?: string[] }): string | undefined {
  return keptNeverShare.length > 0
    ? `still never shared, though that save shares it: ${keptNeverShare.join(', ')}`
    : undefined
}

/** Whoever just went to an earlier save learns what the next save would do: it may be made while nobody looks. */
export async function tellOfGoneBack({ root, project }: Asked): Promise<void> {
  const back = await goneBack(root)
  if (back) advise(goneBackWords(project.name, back))
}

/** Tells what a save takes back that is made from an earlier save. */
export function goneBackWords(name: string, { on, files }: GoneBack): string {
  const what = files === undefined ? 'files' : count(files, 'file')
  return `this copy stands on #${on}: a save of every change, also one made by itself, takes ${what} back to how they were there (\`quarn pull ${shellWord(name)}\` goes to the newest instead)`
}
