import { vi } from 'vitest'
import { fileAt } from '../../src/vault/copy/files/file-at.ts'
import type { RealCopy } from './real-copy.ts'

/**
 * Writes into a file in the moment in which a saved version of it is read next. The test has `fileAt` watched:
 * `vi.mock('../files/file-at.ts', { spy: true })`.
 */
export async function typeMeanwhile(copy: RealCopy, path: string): Promise<void> {
  const real = await vi.importActual<{ fileAt: typeof fileAt }>('../../src/vault/copy/files/file-at.ts')
  vi.mocked(fileAt).mockImplementationOnce(async (...asked) => {
    const answer = await real.fileAt(...asked)
    copy.write({ [path]: 'typed meanwhile' })
    return answer
  })
}
