// What every measurement begins with: the programs of the house, and a folder of its own.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { bundleText } from '../../tasks/bundle-text.mjs'

export const HOUSE = resolve(import.meta.dirname, '../..')
export const [KELM, QUARN] = ['kelm', 'quarn'].map(name => join(HOUSE, 'bin', name))

/** Counted on from one measurement to the next: a module that was imported stays, whatever its file holds later. */
let made = 0

/**
 * Hands `work` an empty folder, and `compile`, which makes a program of lines that import modules of the house. All of it
 * is gone afterwards.
 */
export async function inFolder(work, above = tmpdir()) {
  const folder = mkdtempSync(join(above, 'velloran-bench-'))
  // Programs this deep in the house know themselves for a development build, which may name its engine.
  const place = join(HOUSE, 'dist', 'bench', String(process.pid))
  try {
    return await work(folder, text => bundleText(text, join(place, `${++made}.mjs`)))
  } finally {
    rmSync(place, { recursive: true, force: true })
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }
}
