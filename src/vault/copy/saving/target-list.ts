import { randomBytes } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A file that names project paths to the engine, one a line. */
export type TargetList = { file: string; write(paths: readonly string[]): void; remove(): void }

export function targetList(kind: 'named' | 'save' | 'dirty', paths: readonly string[] = []): TargetList {
  const file = join(tmpdir(), `velloran-${kind}-${process.pid}-${randomBytes(4).toString('hex')}.txt`)
  const write = (lines: readonly string[]) =>
    writeFileSync(file, `${lines.map(line => line || '.').join('\n')}\n`, { mode: 0o600 })
  write(paths)
  return { file, write, remove: () => rmSync(file, { force: true }) }
}

/** Whether a list can name a path: one with a line end reaches the engine as two others, which may well be there. */
export function isListable(path: string): boolean {
  return !/[\r\n]/.test(path)
}
