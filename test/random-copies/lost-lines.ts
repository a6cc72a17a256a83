import { readPositionNow } from '../../src/vault/history/position.ts'
import type { SharedCopy } from '../support/shared-project.ts'
import { branchTips, everyFile, isSecret, linesApart, savedLines, savesBehind, type World } from './world.ts'

/** A line of this person's that is neither in their folder nor in a save. Newly saved lines are noted. */
export async function lostLine({ written, sent }: World, copy: SharedCopy): Promise<string | undefined> {
  const unsaved = [...written.values()].filter(one => one.by === copy && !one.saved)
  if (unsaved.length === 0) return undefined
  const onDisk = everyFile(copy)
  const here = (await readPositionNow(copy.root))?.revision
  const texts = readingOnce(copy)
  const apart = linesApart(copy)
  for (const one of unsaved) {
    const holders = [...onDisk].filter(([, lines]) => lines.includes(one.line)).map(([path]) => path)
    // What was written while a save was made may be in that save and, with another version shown, nowhere else.
    const saves = here ? [...new Set([...holders, one.path])].map(path => ({ save: here, path })) : []
    for (const { save, path } of holders.length > 0 ? saves : [...saves, ...sent])
      if ((await texts(path, save)).includes(one.line)) one.saved = { save, path }
    // One operation may save what was there, and then what replaces it, or go to another branch.
    if (here && holders.length === 0 && !one.saved) {
      const tips = [...(await branchTips(copy.root)).values()].flat()
      for (const save of [...tips, ...[...(await savesBehind(copy.root, [here]))].slice(1, 20)])
        if ((await texts(one.path, save)).includes(one.line)) one.saved = { save, path: one.path }
    }
    if (one.saved && (one.isOwn || isSecret(one.path)))
      return `${one.line}" of the never-shared "${one.path}" is in a save, and`
    if (holders.length === 0 && !one.saved && !apart.has(one.line)) return `${one.line}" of "${one.path}`
  }
  return undefined
}

/**
 * Every saved line can be read from its save by everybody, and that save is in the history of a branch. What only a
 * deleted branch held is still with whoever wrote it.
 */
export async function readEverySave({ copies, written, dropped }: World): Promise<void> {
  for (const copy of copies)
    await copy.does(async root => {
      const history = await savesBehind(root, [...(await branchTips(root)).values()].flat())
      const texts = readingOnce(copy)
      for (const { line, by, saved } of written.values()) {
        if (!saved) continue
        const { save, path } = saved
        const isHeld = history.has(save)
        if (!isHeld && dropped.has(save) && by !== copy) continue
        const what = `"${line}", saved in ${path} of ${save}`
        if (!isHeld && !dropped.has(save)) throw new Error(`${copy.name} finds no branch that holds ${what}`)
        if (!(await texts(path, save)).includes(line)) throw new Error(`${copy.name} cannot read ${what}`)
      }
    })
}

function readingOnce(copy: SharedCopy): (path: string, save: string) => Promise<string[]> {
  const read = new Map<string, Promise<string[]>>()
  return (path, save) => {
    const key = `${save}|${path}`
    if (!read.has(key)) read.set(key, savedLines(copy, path, save))
    return read.get(key)!
  }
}
