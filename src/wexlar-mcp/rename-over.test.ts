import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { renameOver } from './rename-over.ts'

const folder = mkdtempSync(join(tmpdir(), 'wexlar-'))
const [from, to] = [join(folder, 'new'), join(folder, 'old')]
afterEach(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true, force: true })
})

test('a file that is held open for a moment is replaced, and one that stays so is left', () => {
  vi.useFakeTimers()
  const start = Date.now()
  const busyFor = (ms: number) => (a: unknown, b: unknown) => {
    if (Date.now() - start < ms) throw Object.assign(new Error('busy'), { code: 'EBUSY' })
    renameSync(a as string, b as string)
  }
  const sleep = (ms: number) => void vi.advanceTimersByTime(ms)
  writeFileSync(from, 'new')
  renameOver(from, to, busyFor(100), sleep)
  expect(readFileSync(to, 'utf8')).toBe('new')
  writeFileSync(from, 'newer')
  expect(() => renameOver(from, to, busyFor(9000), sleep)).toThrow('busy')
  expect(existsSync(from)).toBe(false)
  expect(readFileSync(to, 'utf8')).toBe('new')
})
