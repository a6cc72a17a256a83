import { execFileSync } from 'node:child_process'
import { rmSync, statfsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll } from 'vitest'
import { tempFolder } from './temp-folder.ts'

/** A disk of its own that a test can fill. */
export type SmallDisk = {
  folder: string
  /** Leaves this much of it free. */
  fill(leaving: number): void
  empty(): void
}

/** Only an administrator can make one. */
export function smallDisk(size: string): SmallDisk | undefined {
  const folder = tempFolder('small-disk')
  const filling = join(folder, 'filling')
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', `size=${size}`, 'tmpfs', folder], { stdio: 'ignore' })
  } catch {
    return undefined
  }
  afterAll(() => void execFileSync('umount', ['--lazy', folder]))
  return {
    folder,
    fill(leaving) {
      const { bavail, bsize } = statfsSync(folder)
      writeFileSync(filling, Buffer.alloc(bavail * bsize - leaving))
    },
    empty: () => rmSync(filling),
  }
}
