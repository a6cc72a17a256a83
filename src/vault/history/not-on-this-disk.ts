import { plainLine } from '../../base/plain-text.ts'
import { firstFew } from '../../base/texts.ts'
import { leftOutHere } from './position.ts'

/** Names the files of a project that this disk has no such names for, or takes for others that differ in capitals alone. */
export async function notOnThisDisk(root: string): Promise<string> {
  const paths = await leftOutHere(root)
  return paths.length === 0 ? '' : leftOutWords(paths.map(plainLine))
}

/** Does what may bring files here, and tells which of them came with a save and can't be in the folder. */
export async function tellingLeftOut<Done extends object>(
  root: string,
  work: () => Promise<Done>,
): Promise<Done & { leftOut?: string }> {
  const before = new Set(await leftOutHere(root))
  const done = await work()
  const came = (await leftOutHere(root)).filter(path => !before.has(path))
  return came.length > 0 ? { ...done, leftOut: leftOutWords(came.map(plainLine)) } : done
}

export function leftOutWords(names: readonly string[]): string {
  const [they, these] = names.length > 1 ? ['they have other names', 'these'] : ['it has another name', 'this one']
  return `not in this folder until ${they}, since its disk can't hold ${these}: ${firstFew(names)}`
}
