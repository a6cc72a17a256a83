import { hasStrangeHistory } from '../../src/vault/folders/strange-history.ts'
import { shown } from '../answers/answer.ts'
import { agreed } from '../asked/agreed.ts'

/** Whether a folder may become a project with the history that it brings, if any. */
export async function takesHistory(folder: string, yes?: true): Promise<boolean> {
  const question = `${shown(folder)} brings a history that was made elsewhere, which this opens: only for somebody you trust`
  return !hasStrangeHistory(folder) || agreed(question, yes)
}
