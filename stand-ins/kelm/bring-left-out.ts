/*
 * Tries again to put into the folder the files that an earlier run had to leave out. It first
 * fetches the content that the store still lacks, then plans and writes the files within
 * `changing`.
 */
import { missingPieces } from '../store/exchange.ts'
import { fileAt } from '../store/file-lists.ts'
import { contentRules } from './content-rules.ts'
import type { Copy } from './copy.ts'
import { replaceFiles } from './disk/replace-files.ts'
import { leftOut } from './left-out.ts'
import { isLost } from './missing-pieces.ts'
import { leftOutChanges, planChanges } from './plan-move.ts'
import { workingFiles } from './position.ts'
import { isOnline, type Run } from './run.ts'
import { bringPieces, withVault } from './vault/vault.ts'
import { changing } from './with-copy.ts'

/** Somebody may have sent again what the vault had lost, and a disk may have room by now. */
export async function bringLeftOut(run: Run, copy: Copy): Promise<void> {
  const { store } = copy
  const paths = [...leftOut(store).keys()]
  if (paths.length === 0) return
  // A path that the working files no longer hold adds no hash.
  const hashes = paths.flatMap(path => fileAt(store, workingFiles(copy), path)?.hash ?? [])
  // What the vault lacked earlier in this run is not asked for again.
  const wanted = hashes.filter(hash => !isLost(copy, hash))
  if (isOnline(run) && missingPieces(store, wanted).length > 0)
    await withVault(run, copy, vault => bringPieces(run, copy, vault, wanted))
  // Runs offline too, as content already in the store needs no vault.
  await changing(run, copy, () => {
    const changes = leftOutChanges(copy, contentRules(copy), workingFiles(copy))
    replaceFiles(copy, planChanges(copy, changes).files, () => undefined)
  })
}
