import { vi } from 'vitest'
import { flushToDiskSync } from '../../src/base/flush-to-disk.ts'

/**
 * Does something while the disk takes in the next file that lies in a folder of this name. The test has the flush watched:
 * `vi.mock('../../../base/flush-to-disk.ts', { spy: true })`.
 */
export function duringFlush(folder: string, work: () => void): void {
  vi.mocked(flushToDiskSync).mockImplementation(path => {
    if (!path.includes(folder)) return
    vi.mocked(flushToDiskSync).mockReset()
    work()
  })
}
