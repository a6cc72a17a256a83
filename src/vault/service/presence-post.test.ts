import { expect, test, vi } from 'vitest'
import { projectSwarmRule } from '../team/team-rules.ts'
import { presencePost } from './presence-post.ts'
import type { SaidSession } from './service-host.ts'

vi.mock('../team/team-rules.ts', { spy: true })
vi.mock('../history/position.ts', () => ({ readPosition: async () => null }))
test.each([
  ['off', []],
  ['files', [{ editing: ['a.txt'] }]],
  ['full', [{ editing: ['a.txt'], work: expect.anything() }]],
] as const)('with the rule %s others hear no more than that', async (rule, told) => {
  vi.mocked(projectSwarmRule).mockResolvedValue(rule)
  const session = {
    session: 's',
    client: 'codex',
    cwd: '/p',
    status: 'running',
    files: ['/p/a.txt'],
    touched: [],
    startedAt: 1,
    at: 1,
    work: { title: 'secret plans', turnAt: 1 },
  }
  const post = (await presencePost({ path: '/p', name: 'p', repository: 'r' }, [
    session as unknown as SaidSession,
  ])) as { sessions: object[] }
  expect(post.sessions).toMatchObject(told)
  expect(post.sessions).toHaveLength(told.length)
  expect('work' in (post.sessions[0] ?? {})).toBe(rule === 'full')
})
