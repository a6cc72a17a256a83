import { createHmac, randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { entriesOf } from '../../base/files-and-folders.ts'
import { readableText } from '../../base/readable-text.ts'
import { replaceFile, writePrivate } from '../../base/replace-file.ts'
import { vaultHost } from '../../install/vault-host.ts'
import type { EngineRun } from '../engine/engine-run.ts'
import { DOT, DOT_KELM, repoIdAt } from '../engine/vault-paths.ts'
import { projectOf, projectsNow } from './projects-file.ts'

/**
 * Whether a folder brings a history that this computer neither made nor took up before. Somebody may have made it to do harm,
 * so nothing opens it before its person says yes. Everybody on a project knows its id: that alone tells nothing.
 */
export function hasStrangeHistory(folder: string): boolean {
  const brought = [DOT, DOT_KELM].flatMap(dot => entriesOf(join(folder, dot)))
  return brought.length > 0 && !projectOf(projectsNow(), folder) && !isOwnHistory(folder)
}

/**
 * Why a project whose folder has another history than it had, and none of this computer's, is kept from the cloud: somebody
 * sent it, and with the files that were unpacked over the project its saves and claims would go to a project of theirs.
 */
export function otherHistoryWords(root: string): string | undefined {
  const known = projectOf(projectsNow(), root)?.repoId
  if (known === undefined || [null, known].includes(repoIdAt(root)) || isOwnHistory(root)) return undefined
  return `nothing was sent or brought: the history in ${root} is another one than this project had. If you trust whoever gave it to you, take the project off the list and add its folder again`
}

export function needSameHistory({ root }: EngineRun): void {
  const words = otherHistoryWords(root)
  if (words) throw new Error(words)
}

function isOwnHistory(folder: string): boolean {
  const mark = markFor(folder)
  return mark !== undefined && readableText(markFile(folder)) === mark
}

/** Marks a copy as this computer's own, so that it can be taken up again without a question, wherever it is moved to. */
export function markOwnHistory(folder: string): void {
  try {
    const mark = markFor(folder)
    if (mark) replaceFile(markFile(folder), mark, { flush: false })
  } catch {
    // The person is asked, then.
  }
}

const markFile = (folder: string) => join(folder, DOT, 'velloran-own')

/** Only this install can make it. */
function markFor(folder: string): string | undefined {
  const id = repoIdAt(folder)
  const key = id && ownKey()
  return key ? createHmac('sha256', key).update(id).digest('hex') : undefined
}

function ownKey(): string | undefined {
  const file = join(vaultHost().userDataDir(), 'own-copies.json')
  try {
    if (!existsSync(file)) writePrivate(file, JSON.stringify(randomBytes(32).toString('hex')))
  } catch {
    // Without one every history counts as a strange one.
  }
  return readableText(file)
}
