import { plainLine } from '../../base/plain-text.ts'
import { firstFew } from '../../base/texts.ts'
import type { LeftOutFile } from '../engine/history-records.ts'
import { leftOutHere } from './position.ts'

/** Names the files of a project's save that can't be in the folder. */
export async function notOnThisDisk(root: string): Promise<string> {
  return notOnDiskWords(await leftOutHere(root))
}

/** Does what may bring files here, and tells which of them came with a save and can't be in the folder. */
export async function tellingLeftOut<Done extends object>(
  root: string,
  work: () => Promise<Done>,
): Promise<Done & { leftOut?: string }> {
  const before = new Set((await leftOutHere(root)).map(({ path }) => path))
  const done = await work()
  const came = (await leftOutHere(root)).filter(({ path }) => !before.has(path))
  return came.length > 0 ? { ...done, leftOut: notOnDiskWords(came) } : done
}

export function notOnDiskWords(files: readonly LeftOutFile[]): string {
  const named = (isLost: boolean) => files.filter(file => file.isLost === isLost).map(({ path }) => plainLine(path))
  const [unfit, lost] = [named(false), named(true)]
  const lostWords = `the cloud has lost this text, until somebody who has it sends again: ${firstFew(lost)}`
  return [...(unfit.length > 0 ? [leftOutWords(unfit)] : []), ...(lost.length > 0 ? [lostWords] : [])].join('; ')
}

export function leftOutWords(names: readonly string[]): string {
  const [they, these] = names.length > 1 ? ['they have other names', 'these'] : ['it has another name', 'this one']
  return `not in this folder until ${they}, since its disk can't hold ${these}: ${firstFew(names)}`
}
