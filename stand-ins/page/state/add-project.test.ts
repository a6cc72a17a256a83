import { expect, test, vi } from 'vitest'

test('a copy that comes late does not take whoever opened another project meanwhile away from it', async () => {
  vi.stubGlobal('location', { hash: '' })
  vi.stubGlobal('history', { replaceState() {} })
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} })
  vi.stubGlobal('navigator', { userAgent: '' })
  const projects = ['/marsh', '/dunes'].map(path => ({ path, name: path.slice(1) }))
  let come = () => {}
  const known = { vaultInstallFromVault: () => new Promise(resolve => (come = () => resolve({ installed, projects }))) }
  const installed = { ok: true, path: '/marsh' }
  const silent = () => new Promise(() => {})
  vi.stubGlobal('velloranAPI', new Proxy(known, { get: (_, name) => known[name as keyof typeof known] ?? silent }))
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
