import { randomBytes } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Writes lines to a temporary file that the engine reads during the step; it is gone afterwards. */
export async function withTempLines<T>(
  kind: 'view' | 'info' | 'hash',
  lines: string[],
  step: (file: string) => Promise<T>,
): Promise<T> {
  const file = join(tmpdir(), `velloran-${kind}-${process.pid}-${randomBytes(4).toString('hex')}.txt`)
  try {
    writeFileSync(file, `${lines.join('\n')}\n`, { flag: 'wx', mode: 0o600 })
    return await step(file)
  } finally {
    rmSync(file, { force: true })
  }
}
