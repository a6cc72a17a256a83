import { expect, test } from 'vitest'
import { pretendBrowser } from '../../../test/support/pretended-browser.ts'

test('a copy that comes late does not take whoever opened another project meanwhile away from it', async () => {
  const projects = ['/marsh', '/dunes'].map(path => ({ path, name: path.slice(1) }))
  let come = () => {}
  const installed = { ok: true, path: '/marsh' }
  pretendBrowser({
    vaultInstallFromVault: () => new Promise(resolve => (come = () => resolve({ installed, projects }))),
  })
  const [{ getCopy }, { openProject }, { place }, { told }] = await Promise.all([
    import('./add-project.ts'),
    import('./open-project.ts'),
    import('./place.ts'),
    import('./just-done.ts'),
  ])
  const get = async (meanwhile: () => void) => {
    place.value = { screen: 'projects' }
    const got = getCopy('marsh')
    meanwhile()
    come()
    await got
    return [place.peek()?.project, told.peek()]
  }
  expect(await get(() => {})).toEqual(['/marsh', undefined])
  expect(await get(() => openProject('/dunes'))).toEqual(['/dunes', 'marsh is here now.'])
})
