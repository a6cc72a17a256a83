import { readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { velloranPaths } from '../../install/base-data-folder.ts'
import { imageOp, JOB_TIMEOUT_MS, resetForTests } from './decoder-queue.ts'
import { thumbCacheFolder } from './thumb-cache.ts'

const folder = tempFolder()
process.env.XDG_DATA_HOME = join(folder, 'data')
velloranPaths()

/** Ends on a file whose text is "deadly", never answers "endless", and writes down what it was asked. */
const decoder = join(folder, 'decoder.cjs')
writeFileSync(
  decoder,
  `const { appendFileSync, readFileSync } = require('node:fs')
  process.on('message', ({ id, a }) => {
    appendFileSync(${JSON.stringify(join(folder, 'asked'))}, a.file + '\\n')
    const text = readFileSync(a.file, 'utf8')
    if (text === 'deadly') process.exit(3)
    if (text !== 'endless') setTimeout(() => process.send({ id, ok: true, r: text }), 20)
  })
  process.send({ ready: true })`,
)
const asked = () => readFileSync(join(folder, 'asked'), 'utf8').trim().split('\n')

function file(name: string, text: string): string {
  const path = join(folder, name)
  writeFileSync(path, text)
  return path
}
const look = (path: string) => imageOp('meta', { file: path }, { file: path }) as Promise<unknown>

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  writeFileSync(join(folder, 'asked'), '')
  resetForTests(decoder)
})
afterEach(() => vi.useRealTimers())
afterAll(() => resetForTests())

test('a picture that ends the decoder takes no other one with it, and is left alone until it changes', async () => {
  const deadly = file('deadly.png', 'deadly')
  const others = Array.from({ length: 40 }, (_, n) => file(`${n}.png`, `picture ${n}`))
  const answers = await Promise.all([others[0]!, deadly, ...others.slice(1)].map(look))
  expect(answers).toEqual(['picture 0', null, ...others.slice(1).map((_, n) => `picture ${n + 1}`)])

  expect(Object.keys(JSON.parse(readFileSync(join(thumbCacheFolder(), 'decoder-blocked.json'), 'utf8')))).toHaveLength(
    1,
  )
  const before = asked().length
  resetForTests(decoder)
  expect(await look(deadly)).toBeNull()
  expect(asked()).toHaveLength(before)

  writeFileSync(deadly, 'mended')
  utimesSync(deadly, 1, 1)
  expect(await look(deadly)).toBe('mended')
})

test('a picture that is never answered is given up after a minute, and the next one comes', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const endless = look(file('endless.png', 'endless'))
  vi.advanceTimersByTime(JOB_TIMEOUT_MS)
  expect(await endless).toBeNull()
  expect(await look(file('next.png', 'next'))).toBe('next')
})

test('a decoder that cannot start says nothing about the pictures', async () => {
  resetForTests(join(folder, 'missing.cjs'))
  const path = file('fine.png', 'fine')
  expect(await look(path)).toBeNull()
  resetForTests(decoder)
  expect(await look(path)).toBe('fine')
})
