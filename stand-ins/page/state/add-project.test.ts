/*
 * Checks where the person ends up, and what they are told, when a project arrives after a wait.
 * The pretended calls stay open until `come` is called, which leaves room to go elsewhere first.
 */
import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

test('a project that comes late takes nobody away from where they went meanwhile', async () => {
  const projects = ['/marsh', '/dunes'].map(path => ({ path, name: path.slice(1) }))
  const files = { screen: 'files', project: '/marsh' }
  let come = () => {}
  const installed = { ok: true, path: '/marsh' }
  pretendBrowser({
    vaultInstallFromVault: () => new Promise(resolve => (come = () => resolve({ installed, projects }))),
    vaultAddFolder: () => new Promise(resolve => (come = () => resolve({ ok: true }))),
    vaultProjectsState: async () => ({ projects }),
  })
  // Loaded here and not at the top, so that the pretended browser is in place before these modules
  // run.
  const [{ addFolder, getCopy }, { openProject }, { go, place }, { told }] = await Promise.all([
    import('./add-project.ts'),
    import('./open-project.ts'),
    import('./place.ts'),
    import('./just-done.ts'),
  ])
  const ways = [
    { get: () => getCopy('marsh'), says: 'Your copy is in /marsh.' },
    // Whoever chose the folder knows where it is.
    { get: () => addFolder(['/marsh']), says: undefined },
  ]
  for (const { get, says } of ways) {
    // `get` must make its pretended call before it first waits, since that call is what sets
    // `come`. Otherwise `come()` would settle nothing and `await got` would hang.
    const isShown = async (meanwhile: () => void) => {
      place.value = { screen: 'projects' }
      const got = get()
      meanwhile()
      come()
      await got
      return [place.peek(), told.peek()]
    }
    expect(await isShown(() => {})).toEqual([{ screen: 'changes', project: '/marsh' }, says])
    expect(await isShown(() => openProject('/dunes'))).toEqual([
      { screen: 'changes', project: '/dunes' },
      'marsh is here now.',
    ])
    // The list of projects may tell of it first.
    const goOn = () => {
      openProject('/marsh')
      go('files')
    }
    expect(await isShown(goOn)).toEqual([files, undefined])
  }
})
