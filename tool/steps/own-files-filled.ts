import { firstFew } from '../../src/base/first-few.ts'
import { linkedHere } from '../../src/vault/projects/links.ts'
import { projectStatus } from '../../src/vault/read-verbs.ts'
import { advise, shown } from '../answers/answer.ts'

/** Others may have had another project fill a folder in which this person has files. */
export async function tellOfFilled(root: string): Promise<void> {
  if ((await linkedHere(root)).length > 0) advise(await ownFilesWords(root))
}

/** Names the files that lay in such a folder before: saves of this project pass them by, and the other one has none. */
export async function ownFilesWords(root: string, folder?: string): Promise<string | undefined> {
  const status = await projectStatus(root)
  const isMeant = (path: string) => folder === undefined || path.startsWith(`${folder}/`)
  const own = status.ok ? status.unheld.filter(({ path, why }) => why === 'filled' && isMeant(path)) : []
  if (own.length === 0) return undefined
  const named = firstFew(own.map(({ path }) => shown(path)))
  return `in no save, as another project fills their folder: ${named}`
}
