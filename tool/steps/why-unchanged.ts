import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { neverShareVerdict, SHARED_NO_MORE } from '../../src/vault/copy/saves/commit/never-share-verdict.ts'
import { inRoot } from '../../src/vault/copy/saves/commit/staging-file.ts'
import { shown } from '../answers/answer.ts'

const EXPLAINED = 3

/** Names without a change pass for saved ones: these are mistyped, or files that no save takes. */
export async function whyUnchanged(root: string, unknown: readonly string[] = []): Promise<string[]> {
  const nowhere = unknown.filter(path => !existsSync(resolve(root, path)))
  const here = unknown.filter(path => !nowhere.includes(path)).slice(0, EXPLAINED)
  const secrets: string[] = []
  for (const path of here) {
    const verdict = await neverShareVerdict(root, inRoot(root, resolve(root, path)))
    if (verdict.neverShared || verdict.words === SHARED_NO_MORE) secrets.push(`  ${shown(path)} is ${verdict.words}`)
  }
  return [...(nowhere.length > 0 ? [`  nothing here is named ${nowhere.map(shown).join(', ')}`] : []), ...secrets]
}
