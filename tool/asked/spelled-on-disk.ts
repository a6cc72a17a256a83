import { join } from 'node:path'
import { entriesOf } from '../../src/base/folder-entries.ts'

/** Names from a Mac may hold their accents in another Unicode form than keyboards write, and look just the same. */
export function spelledOnDisk(root: string): (names: string[]) => string[] {
  // A shell may name every file of a large folder.
  const read = new Map<string, Map<string, string>>()
  const spellingsIn = (folder: string) => {
    const names = entriesOf(folder).map(entry => entry.name)
    const spellings = new Map([
      ...names.map(name => [name.normalize(), name] as const),
      ...names.map(name => [name, name] as const),
    ])
    read.set(folder, spellings)
    return spellings
  }
  return names => {
    let folder = root
    return names.map(name => {
      const isOneForm = name.normalize('NFD') === name.normalize()
      const alike = isOneForm ? undefined : (read.get(folder) ?? spellingsIn(folder))
      const there = alike?.get(name) ?? alike?.get(name.normalize()) ?? name
      folder = join(folder, there)
      return there
    })
  }
}
