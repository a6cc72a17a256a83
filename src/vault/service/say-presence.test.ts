/*
 * Drives the presence code with a service built by hand, holding three projects of which `/app`
 * and `/copy` share a repository. Events go in through `hear` or `answerHookCommand`, fake timers
 * run out the pause before presence is said, and what each project's bell was handed is collected
 * in `said`. `links` decides which subprojects a project has. The later tests call
 * `mergePresence`, `presencePost`, `areaOf` and `workFor` directly, with no service.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { pathKey } from '../../install/path-key.ts'
import { projectSwarmRule } from '../team/team-rules.ts'
import { hear } from './agent-sessions.ts'
import { projectAround } from './heard-projects.ts'
import { answerHookCommand } from './hook-calls.ts'
import { areaOf, mergePresence, presencePost, sayPresence, sayPresenceIn, workFor } from './say-presence.ts'
import type { HeldProject, RunningService, SaidSession, ServiceHost, Subproject } from './service-host.ts'

// With `spy` the real functions stay in place, but one test can still set the rule that
// `projectSwarmRule` answers with.
vi.mock('../team/team-rules.ts', { spy: true })
vi.mock('../history/position.ts', () => ({ readPosition: async () => null }))

let service: RunningService
/**
 * A missing path means no subprojects, while null means that they are not known.
 */
let links: Record<string, Subproject[] | null>
/**
 * One entry per call of a project's bell, each the whole list of sessions; an empty list is
 * therefore a call that names nobody, not a missing call.
 */
const said: Record<string, SaidSession[][]> = {}

beforeEach(() => {
  vi.useFakeTimers()
  links = {}
  const projects = new Map<string, HeldProject>()
  for (const [path, repository] of [
    ['/app', 'a'],
    ['/lib', 'l'],
    ['/copy', 'a'],
  ] as const) {
    said[path] = []
    const bell = { presence: async (sessions: SaidSession[]) => void said[path]!.push(sessions) }
    const p = { path, name: path.slice(1), repository }
    projects.set(pathKey(path), { p, since: 0, rings: 0, last: null, bell } as unknown as HeldProject)
  }
  service = {
    host: { dataDir: () => '/nowhere', say: vi.fn() } as unknown as ServiceHost,
    projects,
    tell: () => {},
    projectAround: path => projectAround(projects, path),
    heardAt: path => projects.get(pathKey(String(path))),
    // `in` keeps a null that a test has set, which `??` would turn into an empty list.
    subprojectsOf: async copy => (copy in links ? links[copy]! : []),
    knownSubprojectsOf: copy => links[copy] ?? [],
  }
})
afterEach(() => void vi.useRealTimers())

/**
 * `cwd` decides which project the session belongs to, wherever `file` lies.
 */
function edits(file: string, cwd = '/app'): void {
  hear(service, { client: 'codex', harness: 'codex', event: 'PostToolUse', kind: 'edit', session: 's', cwd, file })
  sayPresenceIn(service, cwd)
}

/**
 * `root` is undefined for a project's own sessions and set for those that come from another copy
 * or a linking project.
 */
const filesSaid = (path: string) => said[path]!.map(sessions => sessions.map(({ files, root }) => [root, files]))

test('many events are said once, to each copy of the project', async () => {
  const asked = vi.spyOn(service, 'subprojectsOf')
  for (let n = 0; n < 10; n++) edits('/app/a.txt')
  // The edits plan only `/app`, so the other copy has to be planned here.
  sayPresence(service, pathKey('/copy'))
  await vi.advanceTimersByTimeAsync(500)
  expect(filesSaid('/app')).toEqual([[[undefined, ['/app/a.txt']]]])
  expect(filesSaid('/copy')).toEqual([[['/app', ['/app/a.txt']]]])
  // Where nobody is at work the engine is spared.
  expect(new Set(asked.mock.calls.flat())).toEqual(new Set(['/app']))
})

test('an agent that was killed is said for an hour, and then no longer', async () => {
  const payload = { session_id: 'killed', cwd: '/app' }
  await answerHookCommand(service, { client: 'claude-code', event: 'PostToolUse', payload })
  // 3,500,000 ms is just short of the hour (3,600,000); the next 200,000 pass it, and the bell
  // must then be called again without any new event.
  await vi.advanceTimersByTimeAsync(3_500_000)
  expect(said['/app']).toMatchObject([[{ session: 'killed' }]])
  await vi.advanceTimersByTimeAsync(200_000)
  expect(said['/app']!.slice(1)).toEqual([[]])
})

test('an agent that goes on in another project is said there, and no longer in the one it left', async () => {
  for (const cwd of ['/app', '/lib']) {
    const payload = { session_id: 's', cwd }
    await answerHookCommand(service, { client: 'claude-code', event: 'PostToolUse', payload })
    await vi.advanceTimersByTimeAsync(500)
  }
  // `/app` has to be said anew, with an empty list, although the second event came from `/lib`.
  expect([said['/app']!.at(-1), said['/lib']!.at(-1)]).toMatchObject([[], [{ session: 's' }]])
})

test('a file of a subproject is said to that project, also when the two are linked in a ring', async () => {
  links = { '/app': [{ path: 'deps/lib', project: 'l' }], '/lib': [{ path: 'app', project: 'a' }] }
  edits('/app/deps/lib/l.txt')
  // Ten pauses long, so that presence going round the ring would show up as a second call for
  // `/app`.
  await vi.advanceTimersByTimeAsync(5000)
  expect(filesSaid('/lib')).toEqual([[['/app/deps/lib', ['/app/deps/lib/l.txt']]]])
  expect(said['/app']).toHaveLength(1)
  // `skip` names the linked folder, whose files `presencePost` then leaves out of what `/app` is
  // told.
  expect(said['/app']![0]![0]).toMatchObject({ skip: ['/app/deps/lib'] })
})

test('no file is told while the subprojects are not known', async () => {
  links = { '/app': null }
  edits('/app/a.txt')
  await vi.advanceTimersByTimeAsync(500)
  // The session itself is still said, only without its files.
  expect(filesSaid('/app')).toEqual([[[undefined, []]]])
})

test('nobody is said while presence is off', async () => {
  service.host.presenceOn = () => false
  edits('/app/a.txt')
  await vi.advanceTimersByTimeAsync(500)
  expect(said['/app']).toEqual([[]])
})

test('what the vault tells of machines changes what is known of them', () => {
  const [a, b, b2, c] = [{ machine: 'a' }, { machine: 'b' }, { machine: 'b', at: 2 }, { machine: 'c' }]
  const first = mergePresence(undefined, { machines: [a, b, { machine: 5 }] })
  expect(first.machines).toEqual([a, b])
  // Starts from a and b: b2 takes the place of b, c is added, and a is removed last.
  expect(mergePresence(first, { changed: [b2, c], gone: ['a'] }).machines).toEqual([b2, c])
  expect(mergePresence(first, { machines: [c] }).machines).toEqual([c])
})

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
  // `toMatchObject` lets extra keys pass, so only this line catches work told under the rule
  // `files`.
  expect('work' in (post.sessions[0] ?? {})).toBe(rule === 'full')
})

// In the second row both folders count one, and the longer name wins. In the third no slash lies
// past the first character, so nothing counts. In the last, the latest 20 of 27 paths hold 5 in
// `old/` and 15 in `new/`.
test.each([
  [['a/b/x', 'a/b/y', 'c/z'], 'a/b/'],
  [['a/x', 'bb/y'], 'bb/'],
  [['/x', 'y'], ''],
  [[...Array(12).fill('old/x'), ...Array(15).fill('new/x')], 'new/'],
])('the latest work on %j lies in "%s"', (paths, area) => {
  expect(areaOf(paths)).toBe(area)
})

test('only what is going on is shown of an agent', () => {
  // A step time without a step, a turn end without a turn and a plan without `now` are each
  // dropped, which leaves nothing to show.
  expect(workFor({ turnEndAt: 5, stepAt: 4, plan: { items: ['a'] } }, [])).toBeUndefined()
  const work = { title: 'docs', step: 'write', stepAt: 4, plan: { now: 'a', items: ['a'] }, turnAt: 1, turnEndAt: 2 }
  expect(workFor(work, ['src/a.ts'])).toEqual({ ...work, area: 'src/' })
})
