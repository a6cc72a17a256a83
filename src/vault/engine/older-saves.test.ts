import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { markOlder, OLDER_LIST_WORDS, OlderSaveError, readVerb, sharedRead } from './older-saves.ts'

const OLDER = { ok: false, out: '[Error] Tree invalid format' }

async function meetOlder(): Promise<void> {
  await sleep(1)
  markOlder(OLDER)
}

test('a single read that met an older save is refused', async () => {
  const read = readVerb(async () => {
    await meetOlder()
    return ['row']
  })
  await expect(read()).rejects.toThrow(OlderSaveError)
})

test('a list that has rows says so, an empty one is refused', async () => {
  const read = readVerb(async (rows: string[]) => {
    await meetOlder()
    return { rows, more: false }
  }, 'list')
  expect(await read(['row'])).toEqual({ rows: ['row'], more: false, olderUnread: OLDER_LIST_WORDS })
  await expect(read([])).rejects.toThrow(OlderSaveError)
})

test('a read inside another leaves the answer to the outer one, and reads side by side do not mix', async () => {
  const inner = readVerb(async () => {
    await meetOlder()
    return 'inner'
  })
  const outer = readVerb(async () => ({ rows: [await inner()] }), 'list')
  const other = readVerb(async () => {
    await sleep(5)
    return 'clean'
  })
  const [found, clean] = await Promise.all([outer(), other()])
  expect(found).toEqual({ rows: ['inner'], olderUnread: OLDER_LIST_WORDS })
  expect(clean).toBe('clean')
})

test('a shared read tells each caller that waits for it, and only those', async () => {
  let build: ReturnType<typeof sharedRead<string>> | undefined
  const starts = readVerb(async () => {
    build = sharedRead(async () => {
      await meetOlder()
      return 'built'
    })
    return 'did not wait'
  })
  expect(await starts()).toBe('did not wait')
  await expect(readVerb(() => build!.wait())()).rejects.toThrow(OlderSaveError)
  expect(await build!.wait()).toBe('built')
})
