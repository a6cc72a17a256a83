import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { readFields, writeJsonAtomic } from '../../base/json-file.ts'
import { textOf, textsIn } from '../../base/json-of.ts'
import { vaultHost } from '../../install/vault-host.ts'

/** What is to outlast whatever replaces a project's folder, or the history in it: a list of texts in the program's own data. */
export type KeptOutside = { read(): string[] | undefined; write(texts: readonly string[]): void }

/** The list of this kind for the folder; `of` tells apart what may lie there one after the other. */
export function keptOutside(root: string, kind: string, of: string | Uint8Array = ''): KeptOutside {
  const place = resolve(root)
  const name = createHash('sha256').update(of).update(place).digest('hex').slice(0, 32)
  const file = join(vaultHost().userDataDir(), 'vault', 'never-share', `${kind}-${name}.json`)
  return {
    read() {
      const { texts } = readFields(file)
      return Array.isArray(texts) ? textsIn(texts) : undefined
    },
    write(texts) {
      if (!existsSync(file)) {
        mkdirSync(dirname(file), { recursive: true })
        dropGone(dirname(file))
      }
      writeJsonAtomic(file, { root: place, texts })
    },
  }
}

/** Those of folders that were deleted. A drive that is not here now may come back. */
function dropGone(folder: string): void {
  for (const name of readdirSync(folder)) {
    const root = textOf(readFields(join(folder, name)).root)
    if (root === '' || (!existsSync(root) && existsSync(dirname(root)))) rmSync(join(folder, name), { force: true })
  }
}
