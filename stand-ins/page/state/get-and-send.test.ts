/*
 * Checks what a person is told when sending or getting is refused. The first test loads the
 * modules against a pretended bridge with two projects, and the later ones go on with the same
 * modules and signals. Answers are held back or given by hand, so that each test decides what
 * happens between a request and its end.
 */
import { expect, test, vi } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

test('why a project could not be sent is told to whoever was in another one meanwhile, until a newer save', async () => {
  // Part of every signature below, so raising it makes the next refresh find a newer save.
  let saves = 1
  let refuse = () => {}
  const projects = ['/marsh', '/dunes'].map(path => ({ path, name: path.slice(1), vaultAt: 1 }))
  const pushed = { ok: false, error: 'you are a reader' }
  const fails = () => Promise.reject(new Error('unknown'))
  pretendBrowser({
    vaultWaitingMerge: fails,
    vaultDirty: fails,
    vaultFreshness: fails,
    vaultProjectsState: async () => ({ projects }),
    vaultHistoryPage: async (path: string) => ({ rows: [{ signature: `${path} ${saves}`, author: '' }] }),
    vaultHistoryTally: async () => null,
    // The push stays open until refuse() is called, which leaves time to change projects. The
    // inner function replaces the empty one only once vaultPushNow has been called.
    vaultPushNow: () => new Promise(resolve => (refuse = () => resolve({ pushed, projects }))),
  })
  const { send } = await import('./get-and-send.ts')
  const { openProject } = await import('./open-project.ts')
  const { refreshProjects } = await import('./projects.ts')
  const { newest, refreshTime } = await import('./time-line.ts')
  const open = async (path: string) => {
    openProject(path)
    // Opening loads the saves later; the path in the signature shows that they are those of this
    // project and not of the one before.
    await vi.waitFor(() => expect(newest.value?.signature).toContain(path))
  }
  await refreshProjects()
  await open('/marsh')
  // Not awaited here, as it cannot end before refuse() is called further down.
  const sent = send()
  await open('/dunes')
  refuse()
  await sent
  await open('/marsh')
  expect(send.refused.value?.error).toBe('you are a reader')
  saves++
  await refreshTime()
  expect(send.refused.value).toBe(undefined)
})

test('more than the settings let come unasked is got once the person says so', async () => {
  const { askedIfLarge } = await import('./get-and-send.ts')
  const { answer, asked } = await import('./question.ts')
  const heavy = { ok: false, code: 'over_limit', bytes: 3_400_000_000, error: 'over your download limit' }
  // The first try is refused with its size, and only a call with true gets through. 3,400,000,000
  // bytes are asked about as 3.4 GB, counted in thousands.
  const get = async (yes: boolean) => (yes ? { ok: true } : heavy)
  for (const [yes, came] of [
    [false, { error: 'canceled' }],
    [true, { ok: true }],
  ] as const) {
    const got = askedIfLarge<object>(get)
    await vi.waitFor(() => expect(asked.value?.title).toBe('Get 3.4 GB?'))
    answer(yes)
    expect(await got).toMatchObject(came)
  }
})

test('text typed into a file in two versions is not to be saved first, as only a choice saves it', async () => {
  const [{ orChoose }, { changed, clashes }] = await Promise.all([import('./get-and-send.ts'), import('./changes.ts')])
  const refused = {
    ok: false,
    error: 'save first: you have unsaved changes to plan.txt, which the incoming version also changes',
  }
  // The clash has the path with its folder, while the refusal and the expected sentence name
  // plan.txt alone.
  clashes.value = [{ path: 'docs/plan.txt', versions: [{}] }] as unknown as typeof clashes.value
  const saidWith = (...files: string[]) => {
    changed.value = files.map(rel => ({ rel, change: 'M' })) as typeof changed.value
    return orChoose(refused).error
  }
  expect(saidWith()).toBe('choose first which version of plan.txt stays')
  // With another changed file there is something that can be saved first, so the refusal stays as
  // it was.
  expect(saidWith('other.txt')).toBe(refused.error)
})
