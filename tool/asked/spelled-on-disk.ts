import { join } from 'node:path'
import { entriesOf } from '../../src/base/folder-entries.ts'
import { FOLDS_CASE } from '../../src/install/path-key.ts'

/**
 * Names from a Mac may hold their accents in another Unicode form than keyboards write, and look just the same. Where the
 * disk folds letter case, people type it as they like.
 */
export function spelledOnDisk(root: string): (names: string[]) => string[] {
  // A shell may name every file of a large folder.
  const read = new Map<string, Map<string, string>>()
  const spellingsIn = (folder: string) => {
    const names = entriesOf(folder).map(entry => entry.name)
    const spellings = new Map([
      ...names.map(name => [alikeForm(name), name] as const),
      ...names.map(name => [name, name] as const),
    ])
    read.set(folder, spellings)
    return spellings
  }
  return names => {
    let folder = root
    return names.map(name => {
      const isOneForm = !FOLDS_CASE && name.normalize('NFD') === name.normalize()
      const alike = isOneForm ? undefined : (read.get(folder) ?? spellingsIn(folder))
      const there = alike?.get(name) ?? alike?.get(alikeForm(name)) ?? name
      folder = join(folder, there)
      return there
    })
  }
}

function alikeForm(name: string): string {
  return FOLDS_CASE ? name.normalize().toLowerCase() : name.normalize()
}
