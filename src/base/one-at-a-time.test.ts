import { expect, test } from 'vitest'
import { oneAtATime, pathsKey, projectKey } from './one-at-a-time.ts'

test('a second call on the same thing is refused while the first runs, and one that threw frees its place', async () => {
  const ends: ((error?: Error) => void)[] = []
  const restore = oneAtATime(
    'file restore',
    (_project: string, _paths: string[]) =>
      new Promise<string>((resolve, reject) => ends.push(error => (error ? reject(error) : resolve('done')))),
    (project, paths) => `${projectKey(project)}|${pathsKey(paths)}`,
  )
  const first = restore('/Work', ['b', 'x\\a'])
  expect(await restore('/work/', ['x/a', 'b'])).toEqual({
    ok: false,
    code: 'already_running',
    error: 'the same file restore is already running for this project; it was not started twice',
  })
  const other = restore('/work', ['b'])
  expect(ends.length).toBe(2)
  ends[0]?.(new Error('it broke'))
  ends[1]?.()
  await expect(first).rejects.toThrow('it broke')
  expect(await other).toBe('done')

  const again = restore('/work', ['b', 'x/a'])
  ends[2]?.()
  expect(await again).toBe('done')
})
