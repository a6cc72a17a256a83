import { join } from 'node:path'
import { entriesOf } from '../../src/base/folder-entries.ts'
import { fileSystemIgnoresCase } from '../../src/vault/engine/folds-case.ts'

/**
 * Names from a Mac may hold their accents in another Unicode form than keyboards write, and look just the same. Where the
 * disk folds letter case, people type it as they like.
 */
export function spelledOnDisk(root: string): (names: string[]) => string[] {
  const foldsCase = fileSystemIgnoresCase(root)
  // A shell may name every file of a large folder.
  const read = new Map<string, Map<string, string>>()
  const spellingsIn = (folder: string) => {
    const names = entriesOf(folder).map(entry => entry.name)
    const spellings = new Map([
      ...names.map(name => [alikeForm(name, foldsCase), name] as const),
      ...names.map(name => [name, name] as const),
    ])
    read.set(folder, spellings)
    return spellings
  }
  return names => {
    let folder = root
    return names.map(name => {
      const alike = hasOneForm(name, foldsCase) ? undefined : (read.get(folder) ?? spellingsIn(folder))
      const there = alike?.get(name) ?? alike?.get(alikeForm(name, foldsCase)) ?? name
      folder = join(folder, there)
      return there
    })
  }
}

/** Whether a name can be spelled in no other way. */
export function hasOneForm(name: string, foldsCase: boolean): boolean {
  return !foldsCase && name.normalize('NFD') === name.normalize()
}

/** What two names share that look alike, or that the disk takes for one. */
export function alikeForm(name: string, foldsCase: boolean): string {
  return foldsCase ? name.normalize().toLowerCase() : name.normalize()
}
